// The flat functions on graphic layers and what lies on them.

#include "dicomlib/pstate/ask.h"
#include "dicomlib/pstate/presentation_state.h"
#include "quennic/presentation_layers.h"

using namespace quennic;

using State = TPresentationState;

namespace {

// Asks for something of a layer; null past the end.
template <class F>
auto ask_layer(_TPresentationStateHnd* state, std::uint32_t layer, F f) {
  // The layer number is turned into a layer inside ask, so f is only run on a layer that exists.
  return ask(state, [&](State& s) {
    DVPSGraphicLayer* found = s.layers.at(layer);
    // Both branches must have one type, so the fallback is an empty value of whatever f returns:
    // false for a bool, null for a const char*. An f with a new result type needs one that can be
    // built from {}.
    return found ? f(*found) : decltype(f(*found)){};
  });
}

// Changes a layer and tells whether there was one to change. True means that the layer exists, not
// that the setter accepted its value.
template <class Change>
bool change_layer(_TPresentationStateHnd* state, std::uint32_t layer, Change change) {
  // The comma drops whatever change gives back and yields true; past the end ask_layer makes the
  // false itself.
  return ask_layer(state, layer, [&](DVPSGraphicLayer& found) { return change(found), true; });
}

// The texts or figures that the attached image shows on a layer.
auto texts_of(State& s, std::uint32_t layer) {
  // Annotations are looked up by the name of the layer, not by its number, so the number is
  // translated at each call. The image narrows the result too: an index into it holds for this
  // layer and this image, and may mean another text after either has changed.
  return s.annotations.texts(s.layers.getGraphicLayerName(layer), s.image());
}

// The counterpart of texts_of. Both take the same arguments and give something with size, at, add,
// remove and move, which is what lets the templates below serve texts and figures alike.
auto figures_of(State& s, std::uint32_t layer) {
  return s.annotations.figures(s.layers.getGraphicLayerName(layer), s.image());
}

// Objects is texts_of or figures_of. The selection is made afresh inside ask, so the count fits
// the image and layer names of the moment.
template <class Objects>
std::uint32_t count(_TPresentationStateHnd* state, std::uint32_t layer, Objects objects) {
  return ask(state, [&](State& s) { return static_cast<std::uint32_t>(objects(s, layer).size()); });
}

// Handle has to be named by the caller, since nothing in the arguments tells it. The cast accepts
// a wrong pair without complaint: texts_of belongs with DVPSTextObject, figures_of with
// DVPSGraphicObject.
template <class Handle, class Objects>
Handle* get(_TPresentationStateHnd* state, std::uint32_t layer, std::uint32_t index,
            Objects objects) {
  // The handle is the address that the selection gives, under another type. No object is made for
  // the caller here, unlike in the _new functions.
  return ask(state,
             [&](State& s) { return reinterpret_cast<Handle*>(objects(s, layer).at(index)); });
}

// Adds an object to the layer and hands out its handle in one step, so the caller need not search
// for the index of the new object.
template <class Handle, class Objects>
Handle* add(_TPresentationStateHnd* state, std::uint32_t layer, std::int32_t applicability,
            Objects objects) {
  // change works like ask but also takes the caller's applicability number, which reaches the
  // lambda as an Applicability.
  return change(state, applicability, [&](State& s, Applicability applies) {
    return reinterpret_cast<Handle*>(objects(s, layer).add(applies));
  });
}

// The index counts within the layer's own texts or figures for the attached image, as in get, and
// not over the whole state.
template <class Objects>
bool remove(_TPresentationStateHnd* state, std::uint32_t layer, std::uint32_t index,
            Objects objects) {
  return ask(state, [&](State& s) { return objects(s, layer).remove(index); });
}

// Moves an object by giving it the name of another layer. The index belongs to the old layer;
// afterwards the object is to be looked for under the new one.
template <class Objects>
bool move(_TPresentationStateHnd* state, std::uint32_t old_layer, std::uint32_t index,
          std::uint32_t new_layer, std::int32_t applicability, Objects objects) {
  // Staying on the same layer needs no change, so this ends before index and applicability are
  // looked at: moving from layer 2 to layer 2 is true for a state that is there.
  if (old_layer == new_layer) return state != nullptr;
  return change(state, applicability, [&](State& s, Applicability applies) {
    // The target name is fetched first because it is null past the last layer. With 3 layers,
    // new_layer 3 has no name and gives EC_IllegalCall, which the caller sees as false, and
    // nothing is moved.
    const char* name = s.layers.getGraphicLayerName(new_layer);
    return name ? objects(s, old_layer).move(index, applies, name) : EC_IllegalCall;
  });
}

::DVPSCurve* handle(quennic::DVPSCurve* curve) {
  // The class and its handle share a name, and the using directive above makes both visible, so
  // the leading :: is needed to mean the handle. The cast changes the type and not the address.
  return reinterpret_cast<::DVPSCurve*>(curve);
}

// The number of curves or of overlays that a layer shows.
std::uint32_t count_activations(_TPresentationStateHnd* state, std::uint32_t layer, bool curves) {
  // Curves and overlays share one list of activations, and the flag picks the kind: true for
  // curves, false for overlays.
  return ask(state, [&](State& s) {
    return static_cast<std::uint32_t>(
        s.activations.countActivations(s.layers.getGraphicLayerName(layer), curves));
  });
}

// Turns a position on a layer into a group number. The index counts within the kind that the flag
// picks, so with two curves on a layer the curve indexes are 0 and 1, however many overlays it
// has.
std::uint16_t group_of(State& s, std::uint32_t layer, std::uint32_t index, bool curves) {
  return s.activations.getActivationGroup(s.layers.getGraphicLayerName(layer), index, curves);
}

// Asks for something of an overlay of the state; 0, false or null where there is none.
template <class F>
auto ask_overlay(_TPresentationStateHnd* state, std::uint32_t index, F f) {
  // The index is the overlay's place among those stored in the state, whatever layer they are on.
  // f gets the state as well, because some answers depend on more than the overlay.
  return ask(state, [&](State& s) {
    const DVPSOverlay* overlay = s.overlays.at(index);
    return overlay ? f(s, *overlay) : decltype(f(s, *overlay)){};
  });
}

// Asks for something of an overlay by its place on a layer. The activation gives just a group
// number, which is then searched among the state's own overlays.
template <class F>
auto ask_active_overlay(_TPresentationStateHnd* state, std::uint32_t layer, std::uint32_t index,
                        F f) {
  return ask(state, [&](State& s) {
    // An active group need not belong to an overlay stored in the state. Then findGroup gives null
    // and the answer is empty, though getActiveOverlayGroup can still report the group.
    const DVPSOverlay* overlay = s.overlays.findGroup(group_of(s, layer, index, false));
    return overlay ? f(*overlay) : decltype(f(*overlay)){};
  });
}

}  // namespace

// Layer numbers are positions in this list, so numbers that a caller kept from before may mean
// other layers afterwards. Texts, figures and activations are tied to layer names and need no
// update.
void TPresentationState_sortGraphicLayers(_TPresentationStateHnd* state) {
  ask(state, [](State& s) { s.layers.sortGraphicLayers(); });
}

uint32_t TPresentationState_getNumberOfGraphicLayers(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.layers.size()); });
}

const char* TPresentationState_getGraphicLayerName(_TPresentationStateHnd* state, uint32_t layer) {
  return ask_layer(state, layer, [](DVPSGraphicLayer& l) { return l.getName(); });
}

const char* TPresentationState_getGraphicLayerDescription(_TPresentationStateHnd* state,
                                                          uint32_t layer) {
  return ask_layer(state, layer, [](DVPSGraphicLayer& l) { return l.getDescription(); });
}

// A null state is answered here with -1, because 0 would be read as the index of the first layer.
int32_t TPresentationState_getGraphicLayerIndex(_TPresentationStateHnd* state, const char* name) {
  return state ? ask(state, [&](State& s) { return s.layers.getGraphicLayerIndex(name); }) : -1;
}

bool TPresentationState_addGraphicLayer(_TPresentationStateHnd* state, const char* name,
                                        const char* description) {
  return ask(state, [&](State& s) { return s.layers.addGraphicLayer(name, description); });
}

// This goes to the state and not just to its layer list, as texts, figures and activations refer
// to the layer by name.
bool TPresentationState_removeGraphicLayer(_TPresentationStateHnd* state, uint32_t layer) {
  return ask(state, &State::removeGraphicLayer, layer);
}

// A rename concerns more than the list of layers: what lies on a layer is found by its name. It
// must therefore go through the state, and not through change_layer as the description does.
bool TPresentationState_setGraphicLayerName(_TPresentationStateHnd* state, uint32_t layer,
                                            const char* name) {
  return ask(state, &State::setGraphicLayerName, layer, name);
}

// Nothing looks a layer up by its description here, so changing the layer alone is enough.
bool TPresentationState_setGraphicLayerDescription(_TPresentationStateHnd* state, uint32_t layer,
                                                   const char* text) {
  return change_layer(state, layer, [&](DVPSGraphicLayer& l) { l.setDescription(text); });
}

// Only the layer list is handled, as with sorting. What lies on the layer follows by name, but
// layer numbers held by the caller have to be fetched again.
bool TPresentationState_toFrontGraphicLayer(_TPresentationStateHnd* state, uint32_t layer) {
  return ask(state, [&](State& s) { return s.layers.toFrontGraphicLayer(layer); });
}

bool TPresentationState_toBackGraphicLayer(_TPresentationStateHnd* state, uint32_t layer) {
  return ask(state, [&](State& s) { return s.layers.toBackGraphicLayer(layer); });
}

// Both numbers are positions in the present order. The layers trade places with their names, so
// their contents go along with them.
bool TPresentationState_exchangeGraphicLayers(_TPresentationStateHnd* state, uint32_t first,
                                              uint32_t second) {
  return ask(state, [&](State& s) { return s.layers.exchangeGraphicLayers(first, second); });
}

// The gray getter alone decides the answer; the RGB one is not asked.
bool TPresentationState_haveGraphicLayerRecommendedDisplayValue(_TPresentationStateHnd* state,
                                                                uint32_t layer) {
  return ask_layer(state, layer, [](DVPSGraphicLayer& l) {
    return l.getRecommendedDisplayValueGray().has_value();
  });
}

// A null gray is turned down before the state is asked. On false the caller's variable keeps its
// old value, so the result must be checked before it is used.
bool TPresentationState_getGraphicLayerRecommendedDisplayValueGray(_TPresentationStateHnd* state,
                                                                   uint32_t layer, uint16_t* gray) {
  return gray && ask_layer(state, layer, [&](DVPSGraphicLayer& l) {
           const auto value = l.getRecommendedDisplayValueGray();
           if (value) *gray = *value;
           return value.has_value();
         });
}

// All three targets must be there, even if the caller wants just one colour. They are written
// together or not at all.
bool TPresentationState_getGraphicLayerRecommendedDisplayValueRGB(_TPresentationStateHnd* state,
                                                                  uint32_t layer, uint16_t* red,
                                                                  uint16_t* green, uint16_t* blue) {
  return red && green && blue && ask_layer(state, layer, [&](DVPSGraphicLayer& l) {
           const auto value = l.getRecommendedDisplayValueRGB();
           // Leaving before the first assignment keeps the three targets untouched when the layer
           // has no colour.
           if (!value) return false;
           *red = value->red;
           *green = value->green;
           *blue = value->blue;
           return true;
         });
}

bool TPresentationState_setGraphicLayerRecommendedDisplayValueGray(_TPresentationStateHnd* state,
                                                                   uint32_t layer, uint16_t gray) {
  return change_layer(state, layer,
                      [&](DVPSGraphicLayer& l) { l.setRecommendedDisplayValueGray(gray); });
}

bool TPresentationState_setGraphicLayerRecommendedDisplayValueRGB(_TPresentationStateHnd* state,
                                                                  uint32_t layer, uint16_t red,
                                                                  uint16_t green, uint16_t blue) {
  return change_layer(state, layer, [&](DVPSGraphicLayer& l) {
    // The braces fill the colour in the order red, green, blue; swapping two of them would compile
    // just as well, since all are 16-bit numbers.
    l.setRecommendedDisplayValueRGB({red, green, blue});
  });
}

// The flags choose which of the two values goes, and both may be set. A layer number past the end
// does nothing, and as the function is void the caller does not learn of it.
void TPresentationState_removeGraphicLayerRecommendedDisplayValue(_TPresentationStateHnd* state,
                                                                  uint32_t layer, bool rgb,
                                                                  bool monochrome) {
  change_layer(state, layer,
               [&](DVPSGraphicLayer& l) { l.removeRecommendedDisplayValue(rgb, monochrome); });
}

// Gives the bound for the indexes of the text functions on this layer: a count of 3 allows 0 to 2,
// as long as the attached image stays the same.
uint32_t TPresentationState_getNumberOfTextObjects(_TPresentationStateHnd* state, uint32_t layer) {
  return count(state, layer, texts_of);
}

uint32_t TPresentationState_getNumberOfGraphicObjects(_TPresentationStateHnd* state,
                                                      uint32_t layer) {
  return count(state, layer, figures_of);
}

::DVPSTextObject* TPresentationState_getTextObject(_TPresentationStateHnd* state, uint32_t layer,
                                                   uint32_t index) {
  return get<::DVPSTextObject>(state, layer, index, texts_of);
}

::DVPSGraphicObject* TPresentationState_getGraphicObject(_TPresentationStateHnd* state,
                                                         uint32_t layer, uint32_t index) {
  return get<::DVPSGraphicObject>(state, layer, index, figures_of);
}

::DVPSTextObject* TPresentationState_addTextObject(_TPresentationStateHnd* state, uint32_t layer,
                                                   int32_t applicability) {
  return add<::DVPSTextObject>(state, layer, applicability, texts_of);
}

::DVPSGraphicObject* TPresentationState_addGraphicObject(_TPresentationStateHnd* state,
                                                         uint32_t layer, int32_t applicability) {
  return add<::DVPSGraphicObject>(state, layer, applicability, figures_of);
}

// Indexes of the texts on this layer should be fetched again after a removal. To empty a layer,
// count again after each step and don't run up to the first count.
bool TPresentationState_removeTextObject(_TPresentationStateHnd* state, uint32_t layer,
                                         uint32_t index) {
  return remove(state, layer, index, texts_of);
}

bool TPresentationState_removeGraphicObject(_TPresentationStateHnd* state, uint32_t layer,
                                            uint32_t index) {
  return remove(state, layer, index, figures_of);
}

bool TPresentationState_moveTextObject(_TPresentationStateHnd* state, uint32_t old_layer,
                                       uint32_t index, uint32_t new_layer, int32_t applicability) {
  return move(state, old_layer, index, new_layer, applicability, texts_of);
}

bool TPresentationState_moveGraphicObject(_TPresentationStateHnd* state, uint32_t old_layer,
                                          uint32_t index, uint32_t new_layer,
                                          int32_t applicability) {
  return move(state, old_layer, index, new_layer, applicability, figures_of);
}

// This uses call rather than ask to name its own fallback: -1 stands for no answer, since 0 is the
// index of a first text.
int32_t TPresentationState_getTextObjectIndexByReferencedUID(_TPresentationStateHnd* state,
                                                             const char* uid, uint32_t layer) {
  return call(
      std::int32_t{-1},
      [&](State& s) {
        // The search has the same bounds as texts_of, the layer's name and the attached image, so
        // the index fits getTextObject for that layer. The uid is captured and not handed to call
        // as an argument, so it reaches the search as it came.
        return s.annotations.getTextObjectIndexByReferencedUID(
            uid, s.layers.getGraphicLayerName(layer), s.image());
      },
      state);
}

bool TPresentationState_isImageReferencedInGraphicObject(_TPresentationStateHnd* state,
                                                         uint32_t layer) {
  // The search gets the name of the layer and, unlike texts_of and figures_of, no image as an
  // argument.
  return ask(state, [&](State& s) {
    return s.annotations.isImageReferencedInGraphicObject(s.layers.getGraphicLayerName(layer));
  });
}

// Sets the applicability for a layer as a whole, by its name and the attached image; there is no
// index for a single text or figure.
bool TPresentationState_addImageReferenceInGraphicObject(_TPresentationStateHnd* state,
                                                         uint32_t layer, int32_t applicability) {
  return change(state, applicability, [&](State& s, Applicability applies) {
    return s.annotations.setLayerApplicability(s.layers.getGraphicLayerName(layer), s.image(),
                                               applies);
  });
}

// Curves have two kinds of index. This count bounds the one for curves of the image, used by
// getCurveInImage and addCurve; getNumberOfCurves bounds the one on a layer.
uint32_t TPresentationState_getNumberOfCurvesInImage(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.curves_in_image.size()); });
}

::DVPSCurve* TPresentationState_getCurveInImage(_TPresentationStateHnd* state, uint32_t index) {
  return ask(state, [&](State& s) { return handle(s.curves_in_image.at(index)); });
}

uint32_t TPresentationState_getNumberOfCurves(_TPresentationStateHnd* state, uint32_t layer) {
  return count_activations(state, layer, true);
}

::DVPSCurve* TPresentationState_getCurve(_TPresentationStateHnd* state, uint32_t layer,
                                         uint32_t index) {
  return ask(state, [&](State& s) -> ::DVPSCurve* {
    // The layer knows its curves just by group number, so the curve itself has to be searched
    // among those of the image.
    const std::uint16_t group = group_of(s, layer, index, true);
    for (auto& curve : s.curves_in_image)
      if (curve.group == group) return handle(&curve);
    // Reached when no curve of the image has the group. A caller must expect null even for an
    // index below getNumberOfCurves, since that counts activations and not curves found.
    return nullptr;
  });
}

// Shows a curve of the image on a layer. The curve is not copied: its group number is entered
// under the layer's name, so a curve with group 0x5004 is later found again by getCurve through
// 0x5004.
bool TPresentationState_addCurve(_TPresentationStateHnd* state, uint32_t layer,
                                 uint32_t index_in_image) {
  return ask(state, [&](State& s) {
    const auto* curve = s.curves_in_image.at(index_in_image);
    // An index past the curves of the image gives EC_IllegalCall, which becomes false, before
    // anything is activated.
    return curve ? s.activations.setLayerForGroup(curve->group, s.layers.getGraphicLayerName(layer))
                 : EC_IllegalCall;
  });
}

// The closing true says that index counts the layer's curves. With false the same method would
// take an overlay, as deactivateOverlay does.
bool TPresentationState_removeCurve(_TPresentationStateHnd* state, uint32_t layer, uint32_t index) {
  return ask(state, &State::removeActivation, layer, index, true);
}

bool TPresentationState_moveCurve(_TPresentationStateHnd* state, uint32_t old_layer, uint32_t index,
                                  uint32_t new_layer) {
  return ask(state, &State::moveActivation, old_layer, index, new_layer, true);
}

uint32_t TPresentationState_getNumberOfOverlaysInPresentationState(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.overlays.size()); });
}

// Gives 0 where the index is past the end. The group is what activations and the bitmap shutter
// use to refer to an overlay.
uint16_t TPresentationState_getOverlayInPresentationStateGroup(_TPresentationStateHnd* state,
                                                               uint32_t index) {
  return ask_overlay(state, index, [](State&, const DVPSOverlay& o) { return o.group; });
}

const char* TPresentationState_getOverlayInPresentationStateLabel(_TPresentationStateHnd* state,
                                                                  uint32_t index) {
  return ask_overlay(state, index, [](State&, const DVPSOverlay& o) { return o.getLabel(); });
}

const char* TPresentationState_getOverlayInPresentationStateDescription(
    _TPresentationStateHnd* state, uint32_t index) {
  return ask_overlay(state, index, [](State&, const DVPSOverlay& o) { return o.getDescription(); });
}

int32_t TPresentationState_getOverlayInPresentationStateActivationLayer(
    _TPresentationStateHnd* state, uint32_t index) {
  // The answer takes three steps: index to overlay, its group to a layer name, and the name to a
  // layer number. The fallback is -1 at both levels, for the state and for the overlay, because 0
  // is a real layer.
  return call(
      std::int32_t{-1},
      [&](State& s) {
        const DVPSOverlay* overlay = s.overlays.at(index);
        return overlay
                   ? s.layers.getGraphicLayerIndex(s.activations.getLayerForGroup(overlay->group))
                   : -1;
      },
      state);
}

bool TPresentationState_overlayInPresentationStateIsROI(_TPresentationStateHnd* state,
                                                        uint32_t index) {
  return ask_overlay(state, index, [](State&, const DVPSOverlay& o) { return o.isROI(); });
}

// An overlay carries no mark of being a shutter; the shutters name one by its group. This is why
// the lambda needs the state next to the overlay.
bool TPresentationState_overlayIsBitmapShutter(_TPresentationStateHnd* state, uint32_t index) {
  return ask_overlay(state, index, [](State& s, const DVPSOverlay& o) {
    return s.shutters.overlayGroup() == o.group;
  });
}

// Here group_in_item says where the overlay lies in the item, and new_group which number it gets
// in the state. Swapping the two compiles without a word.
bool TPresentationState_addOverlayToPresentationState(_TPresentationStateHnd* state, DcmItem* item,
                                                      uint16_t group_in_item, uint16_t new_group) {
  // The item is handed to call beside the state and not captured, so it arrives as a reference and
  // is needed as much as the state is.
  return call(
      false, [&](State& s, DcmItem& i) { return s.addOverlay(i, group_in_item, new_group); }, state,
      item);
}

bool TPresentationState_removeOverlayFromPresentationState(_TPresentationStateHnd* state,
                                                           uint32_t index) {
  return ask(state, &State::removeOverlay, index);
}

// The group number ties an overlay to its activations and to the shutter, so a change of it is a
// matter for the whole state and not for the overlay alone.
bool TPresentationState_changeOverlayGroupInPresentationState(_TPresentationStateHnd* state,
                                                              uint32_t index, uint16_t new_group) {
  return ask(state, &State::changeOverlayGroup, index, new_group);
}

// The index is a place among the overlays of the state, since an overlay that is not yet active
// has no place on the layer. The functions on active overlays count on the layer instead.
bool TPresentationState_activateOverlayInPresentationState(_TPresentationStateHnd* state,
                                                           uint32_t layer, uint32_t index) {
  return ask(state, &State::activateOverlay, layer, index);
}

// Ends the activation on the layer by its place there. To drop the overlay from the state itself
// there is removeOverlayFromPresentationState, with the other kind of index.
bool TPresentationState_deactivateOverlay(_TPresentationStateHnd* state, uint32_t layer,
                                          uint32_t index) {
  return ask(state, &State::removeActivation, layer, index, false);
}

bool TPresentationState_moveOverlay(_TPresentationStateHnd* state, uint32_t old_layer,
                                    uint32_t index, uint32_t new_layer) {
  return ask(state, &State::moveActivation, old_layer, index, new_layer, false);
}

uint32_t TPresentationState_getNumberOfActiveOverlays(_TPresentationStateHnd* state,
                                                      uint32_t layer) {
  return count_activations(state, layer, false);
}

// Reads the group straight from the activation, without looking for the overlay, so it also
// answers for groups that the state stores no overlay for.
uint16_t TPresentationState_getActiveOverlayGroup(_TPresentationStateHnd* state, uint32_t layer,
                                                  uint32_t index) {
  return ask(state, [&](State& s) { return group_of(s, layer, index, false); });
}

// Null can mean that the active overlay is not stored in the state, and not just that the index is
// too high.
const char* TPresentationState_getActiveOverlayLabel(_TPresentationStateHnd* state, uint32_t layer,
                                                     uint32_t index) {
  return ask_active_overlay(state, layer, index, [](const DVPSOverlay& o) { return o.getLabel(); });
}

const char* TPresentationState_getActiveOverlayDescription(_TPresentationStateHnd* state,
                                                           uint32_t layer, uint32_t index) {
  return ask_active_overlay(state, layer, index,
                            [](const DVPSOverlay& o) { return o.getDescription(); });
}

bool TPresentationState_activeOverlayIsROI(_TPresentationStateHnd* state, uint32_t layer,
                                           uint32_t index) {
  return ask_active_overlay(state, layer, index, [](const DVPSOverlay& o) { return o.isROI(); });
}
