// The flat functions on how the attached image is displayed: VOI transformation, displayed area,
// orientation, presentation LUT, filters.

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string_view>

#include "dicomlib/item_access.h"
#include "dicomlib/pstate/ask.h"
#include "dicomlib/pstate/presentation_state.h"
#include "dicomlib/pstate/source_image.h"

using namespace quennic;

using State = TPresentationState;

namespace {

// "UID", "UID:frame" or "UID:frame:number of frames".
ImageFrame parse_image(std::string_view key, const State& state) {
  // Cuts the part before the next colon off the key. The last part has no colon behind it, so the
  // length is capped at what is left; remove_prefix must not go past the end. "1.2:3:10" gives
  // "1.2", "3", "10" and from then on empty texts.
  const auto next = [&] {
    const std::string_view part = key.substr(0, key.find(':'));
    key.remove_prefix(std::min(key.size(), part.size() + 1));
    return std::string(part);
  };
  // A part that is missing or does not start with a number reads as 0.
  const auto number = [&] {
    return static_cast<std::uint32_t>(std::strtoul(next().c_str(), nullptr, 10));
  };
  // The class of the attached image is only a first assumption; a reference that the state already
  // holds corrects it below. The calls to next() and number() consume the key, so they must stay
  // in the order of its parts.
  ImageFrame image{.sop_class_uid = state.image().sop_class_uid, .sop_instance_uid = next()};
  image.frame = number();
  // A key without a count reads as 0 and is raised to 1, so "1.2:3" starts out as frame 3 of an
  // image with one frame. The lines below can correct that count.
  image.number_of_frames = std::clamp(number(), 1u, kMostFrames);
  // For the attached image the real number of frames is known and replaces whatever the key says.
  if (image.sop_instance_uid == state.image().sop_instance_uid)
    image.number_of_frames = state.image().number_of_frames;
  if (const auto* known = state.references.findImageReference(image.sop_instance_uid)) {
    const auto frames = static_cast<std::uint32_t>(known->frames.size());
    image.sop_class_uid = known->sop_class_uid;
    // The known reference can raise the count but not lower it: with 1 from the key and 10 entries
    // in the reference, the result is 10.
    image.number_of_frames = std::max(image.number_of_frames, frames);
  }
  return image;
}

// Fails for a look-up table. Without any VOI transformation the result is 0.
bool get_window(_TPresentationStateHnd* state, double DVPSVOIWindow::*value, double* result) {
  // The pointer to member picks width or center, so both getters share the same rules for the
  // three cases: no transformation, a window, a table.
  return call(
      false,
      [&](State& s, double& given) {
        const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
        // With a look-up table 0 is written as well, but the next line then reports failure.
        // Callers must look at the return value to tell this from having no transformation.
        given = voi && voi->window() ? voi->window()->*value : 0;
        return !voi || voi->window();
      },
      state, result);
}

LookupTable make_table(std::uint16_t entries, std::uint16_t first_mapped, std::uint16_t bits,
                       const std::uint16_t* data, const char* explanation = nullptr) {
  // Up to 8 bits, two entries share one 16-bit word, and an odd count is rounded up: 255 entries
  // take 128 words. Above 8 bits each entry has its own word, so 256 entries take 256.
  const std::size_t words = bits > 8 ? entries : (entries + 1u) / 2;
  LookupTable table{{entries, first_mapped, bits}, explanation ? explanation : "", {}};
  // The caller's array must hold at least that many words. They are copied, so it need not outlive
  // the call. Null leaves the table without data.
  if (data) table.data.assign(data, data + words);
  return table;
}

// Callers read as many entries as they are told: a damaged table that has fewer counts as none.
void give_table(const LookupTable* table, std::uint16_t& entries, std::uint16_t& first_mapped,
                std::uint16_t& bits, const std::uint16_t*& data) {
  // All four results hang on this one test, so a caller never gets a count of entries together
  // with a null pointer.
  const bool usable = table && !table->unpacked().empty();
  entries = usable ? table->descriptor[0] : 0;
  first_mapped = usable ? table->descriptor[1] : 0;
  bits = usable ? table->descriptor[2] : 0;
  // Points at the words as the table stores them, not at the unpacked entries, and stays valid
  // only as long as the table is neither changed nor destroyed.
  data = usable ? table->data.data() : nullptr;
}

// What the displayed area says; `otherwise` where there is none.
template <class R, class F>
R ask_area(_TPresentationStateHnd* state, R otherwise, F f) {
  return call(
      otherwise,
      [&](State& s) {
        // The functions passed in run only when there is an area, so they need no null check of
        // their own.
        const DVPSDisplayedArea* area = s.getDisplayedAreaSelection();
        return area ? f(*area) : otherwise;
      },
      state);
}

::PSFilterObject* handle(quennic::PSFilterObject* filter) {
  // The flat interface has a type of its own with the same name outside the namespace. Only the
  // pointer's type changes; the object is the same, and null stays null.
  return reinterpret_cast<::PSFilterObject*>(filter);
}

}  // namespace

bool TPresentationState_getCurrentWindowWidth(_TPresentationStateHnd* state, double* width) {
  return get_window(state, &DVPSVOIWindow::width, width);
}

bool TPresentationState_getCurrentWindowCenter(_TPresentationStateHnd* state, double* center) {
  return get_window(state, &DVPSVOIWindow::center, center);
}

// False for a look-up table and also when there is no transformation at all. Only together with
// haveActiveVOILUT can a caller tell the three cases apart.
bool TPresentationState_haveActiveVOIWindow(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
    return voi && voi->window();
  });
}

bool TPresentationState_haveActiveVOILUT(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
    return voi && voi->lookupTable();
  });
}

const char* TPresentationState_getCurrentVOIDescription(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) -> const char* {
    const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
    // An empty explanation is given as null, so callers have one case to test for instead of two.
    return voi && !voi->explanation().empty() ? voi->explanation().c_str() : nullptr;
  });
}

uint32_t TPresentationState_getCurrentVOINumberOfReferences(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) {
    const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
    // 0 can mean that there is no transformation or that the current one lists no images.
    return voi ? static_cast<std::uint32_t>(voi->images.size()) : 0;
  });
}

bool TPresentationState_setVOIWindow(_TPresentationStateHnd* state, double center, double width,
                                     const char* description, const char* const* images,
                                     uint32_t count, bool new_item, int32_t applicability) {
  // NaN and infinity are turned away before the state is touched. NaN makes every ordinary
  // comparison false, so a later range check could miss it.
  if (!std::isfinite(center) || !std::isfinite(width)) return false;
  return change(state, applicability, [&](State& s, Applicability applies) {
    std::vector<ImageFrame> named;
    // A null array counts as an empty list whatever count says, and null entries are skipped.
    // Parsing waits until here because parse_image needs the state to fill in classes and frame
    // counts.
    for (std::uint32_t i = 0; images && i < count; ++i)
      if (images[i]) named.push_back(parse_image(images[i], s));
    return s.setVOIWindow({center, width, description ? description : "", {}}, named, new_item,
                          applies);
  });
}

bool TPresentationState_setVOILUTfromLUTData(_TPresentationStateHnd* state, uint16_t entries,
                                             uint16_t first_mapped, uint16_t bits,
                                             const uint16_t* data) {
  return ask(state, [&](State& s) {
    // Takes no applicability from the caller, unlike setVOILUTFromImage; it is fixed to the
    // current image.
    return s.setVOILUT(make_table(entries, first_mapped, bits, data), Applicability::CurrentImage);
  });
}

bool TPresentationState_getVOILUT(_TPresentationStateHnd* state, uint16_t* entries,
                                  uint16_t* first_mapped, uint16_t* bits, const uint16_t** data) {
  return call(
      false,
      [](State& s, auto&... results) {
        // True does not mean that there is a table. With a window, or without any transformation,
        // the entries are 0 and the data null, so callers must check those.
        const DVPSSoftcopyVOI* voi = s.getCurrentSoftcopyVOI();
        give_table(voi ? voi->lookupTable() : nullptr, results...);
        return true;
      },
      state, entries, first_mapped, bits, data);
}

void TPresentationState_deactivateVOI(_TPresentationStateHnd* state, int32_t applicability) {
  // The function returns nothing, so a caller does not learn whether the change was accepted.
  change(state, applicability, &State::deactivateVOI);
}

uint32_t TPresentationState_getNumberOfVOILUTsInImage(_TPresentationStateHnd* state) {
  // Valid indices for the description and for setVOILUTFromImage run from 0 to one below this
  // number. Tables and windows are counted separately, so index 0 exists in both lists when
  // neither is empty.
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.luts_in_image.size()); });
}

uint32_t TPresentationState_getNumberOfVOIWindowsInImage(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.windows_in_image.size()); });
}

const char* TPresentationState_getDescriptionOfVOILUTsInImage(_TPresentationStateHnd* state,
                                                              uint32_t index) {
  return ask(state, [&](State& s) {
    // Null means that the index is out of range. A table without an explanation gives an empty
    // text, unlike getCurrentVOIDescription, which gives null for that.
    return index < s.luts_in_image.size() ? s.luts_in_image[index].explanation.c_str() : nullptr;
  });
}

const char* TPresentationState_getDescriptionOfVOIWindowsInImage(_TPresentationStateHnd* state,
                                                                 uint32_t index) {
  return ask(state, [&](State& s) {
    // As with the tables, null stands for a bad index and an empty text for a missing explanation.
    return index < s.windows_in_image.size() ? s.windows_in_image[index].explanation.c_str()
                                             : nullptr;
  });
}

bool TPresentationState_setVOILUTFromImage(_TPresentationStateHnd* state, uint32_t index,
                                           int32_t applicability) {
  return change(state, applicability, [&](State& s, Applicability applies) {
    // The index is checked here against the list from the image, so setVOILUT is not reached with
    // an entry that does not exist.
    return index < s.luts_in_image.size() ? s.setVOILUT(s.luts_in_image[index], applies)
                                          : EC_IllegalCall;
  });
}

bool TPresentationState_setVOIWindowFromImage(_TPresentationStateHnd* state, uint32_t index,
                                              int32_t applicability) {
  return change(state, applicability, [&](State& s, Applicability applies) {
    // Passes no image names and does not ask for a new item; which images the window reaches is
    // left to the applicability alone.
    return index < s.windows_in_image.size()
               ? s.setVOIWindow(s.windows_in_image[index], {}, false, applies)
               : EC_IllegalCall;
  });
}

bool TPresentationState_getAllDisplayedAreaInfo(_TPresentationStateHnd* state, int32_t* size_mode,
                                                int32_t* left, int32_t* top, int32_t* right,
                                                int32_t* bottom, double* spacing_x,
                                                double* spacing_y, double* magnification,
                                                double* aspect_ratio, bool* auto_size,
                                                const char** fit_to_width) {
  // Without a displayed area this returns false and leaves every target as it was.
  return ask_area(state, false, [&](const DVPSDisplayedArea& area) {
    const View& view = area.view();
    // Each target may be null. The shorter getters below rely on this and pass null for whatever
    // they do not want.
    const auto give = [](auto* target, auto value) {
      if (target) *target = value;
    };
    give(size_mode, static_cast<std::int32_t>(view.size_mode));
    give(left, view.left);
    give(top, view.top);
    give(right, view.right);
    give(bottom, view.bottom);
    // x is the distance between columns and y the distance between rows. DICOM stores the row
    // spacing first, so the two are easily swapped.
    give(spacing_x, area.columnSpacing());
    give(spacing_y, area.rowSpacing());
    give(magnification, view.magnification);
    give(aspect_ratio, area.getPixelAspectRatio());
    give(auto_size, view.apply_auto_size);
    // Never null when there is an area: without a setting it is an empty text.
    give(fit_to_width, view.fit_to_width.c_str());
    return true;
  });
}

bool TPresentationState_setDisplayedArea(_TPresentationStateHnd* state, int32_t size_mode,
                                         int32_t left, int32_t top, int32_t right, int32_t bottom,
                                         double magnification, bool auto_size,
                                         const char* fit_to_width, int32_t applicability) {
  // The cast below would accept any number, so the range is checked first; 3 or -1 fails without
  // touching the state.
  if (size_mode < 0 || size_mode > 2) return false;
  // The view has no pixel spacing or aspect ratio. Those are set separately with
  // setDisplayedAreaPixelSpacingAspectRatio.
  const View view{.size_mode = static_cast<View::SizeMode>(size_mode),
                  .left = left,
                  .top = top,
                  .right = right,
                  .bottom = bottom,
                  .magnification = magnification,
                  .apply_auto_size = auto_size,
                  .fit_to_width = fit_to_width ? fit_to_width : ""};
  return change(state, applicability,
                [&](State& s, Applicability applies) { return s.setDisplayedArea(view, applies); });
}

bool TPresentationState_setDisplayedAreaPixelSpacingAspectRatio(_TPresentationStateHnd* state,
                                                                double spacing_x, double spacing_y,
                                                                double aspect_ratio,
                                                                int32_t applicability) {
  return change(state, applicability, [&](State& s, Applicability applies) {
    return s.setPixelSpacingAspectRatio(spacing_x, spacing_y, aspect_ratio, applies);
  });
}

bool TPresentationState_setDisplayedAreaPresentationPixelSpacing(_TPresentationStateHnd* state,
                                                                 double spacing_x,
                                                                 double spacing_y) {
  return ask(state, [&](State& s) {
    // Changes the existing area directly and takes no applicability. It does not create an area,
    // so without one the call fails.
    DVPSDisplayedArea* area = s.getDisplayedAreaSelection();
    return area ? area->setPixelSpacing(spacing_x, spacing_y) : EC_IllegalCall;
  });
}

int32_t TPresentationState_getDisplayedAreaPresentationSizeMode(_TPresentationStateHnd* state) {
  // 0 is also a valid size mode, so this result cannot show that there is no area.
  // getAllDisplayedAreaInfo can, by returning false.
  return ask_area(state, 0, [](const DVPSDisplayedArea& area) {
    return static_cast<std::int32_t>(area.view().size_mode);
  });
}

double TPresentationState_getDisplayedAreaPresentationPixelAspectRatio(
    _TPresentationStateHnd* state) {
  // Without an area the pixels count as square, which leaves a caller's scaling unchanged.
  return ask_area(state, 1.0,
                  [](const DVPSDisplayedArea& area) { return area.getPixelAspectRatio(); });
}

bool TPresentationState_getDisplayedArea(_TPresentationStateHnd* state, int32_t* left, int32_t* top,
                                         int32_t* right, int32_t* bottom) {
  // The targets are matched by position: one null for the size mode comes before the four edges,
  // and six follow them.
  return TPresentationState_getAllDisplayedAreaInfo(state, nullptr, left, top, right, bottom,
                                                    nullptr, nullptr, nullptr, nullptr, nullptr,
                                                    nullptr);
}

bool TPresentationState_getDisplayedAreaPresentationPixelSpacing(_TPresentationStateHnd* state,
                                                                 double* x, double* y) {
  // Succeeds for any area, whether or not it has a pixel spacing. Ask canUseDisplayedAreaTrueSize
  // before relying on the values.
  return TPresentationState_getAllDisplayedAreaInfo(
      state, nullptr, nullptr, nullptr, nullptr, nullptr, x, y, nullptr, nullptr, nullptr, nullptr);
}

bool TPresentationState_getDisplayedAreaPresentationPixelMagnificationRatio(
    _TPresentationStateHnd* state, double* ratio) {
  // Succeeds for any area whatever its size mode, so the ratio alone does not show that
  // magnification is in use.
  return TPresentationState_getAllDisplayedAreaInfo(state, nullptr, nullptr, nullptr, nullptr,
                                                    nullptr, nullptr, nullptr, ratio, nullptr,
                                                    nullptr, nullptr);
}

bool TPresentationState_canUseDisplayedAreaTrueSize(_TPresentationStateHnd* state) {
  // Showing an image at its true size takes a physical distance between pixels; an aspect ratio
  // gives only their proportions.
  return ask_area(state, false,
                  [](const DVPSDisplayedArea& area) { return area.hasPixelSpacing(); });
}

int32_t TPresentationState_getRotation(_TPresentationStateHnd* state, uint16_t* arbitrary_angle) {
  // The rotation has two parts: quarter turns as the result, where 3 means 270 degrees, and the
  // further angle in the target, which may be null. Without an area the result is 0 and the target
  // is not written.
  return ask_area(state, 0, [&](const DVPSDisplayedArea& area) {
    if (arbitrary_angle) *arbitrary_angle = area.arbitraryRotation();
    return area.orientation().quarter_turns;
  });
}

bool TPresentationState_setRotation(_TPresentationStateHnd* state, int32_t quarter_turns,
                                    uint16_t arbitrary_angle, int32_t applicability) {
  return change(state, applicability, [&](State& s, Applicability applies) {
    // Both parts are passed on together. To change one and keep the other, read the present values
    // with getRotation first and hand the unchanged one back.
    return s.setRotation(quarter_turns, arbitrary_angle, applies);
  });
}

bool TPresentationState_getFlip(_TPresentationStateHnd* state) {
  // False can mean an image that is not flipped or a state without a displayed area.
  return ask_area(state, false,
                  [](const DVPSDisplayedArea& area) { return area.orientation().flip; });
}

bool TPresentationState_setFlip(_TPresentationStateHnd* state, bool flip, int32_t applicability) {
  return change(state, applicability,
                [&](State& s, Applicability applies) { return s.setFlip(flip, applies); });
}

int32_t TPresentationState_getPresentationLUT(_TPresentationStateHnd* state) {
  return ask(state,
             [](State& s) { return static_cast<std::int32_t>(s.presentation_lut.getType()); });
}

bool TPresentationState_setCurrentPresentationLUT(_TPresentationStateHnd* state, int32_t type) {
  return ask(state, [&](State& s) {
    return s.presentation_lut.setType(static_cast<DVPSPresentationLUT::Type>(type));
  });
}

bool TPresentationState_setDefaultPresentationLUTShape(_TPresentationStateHnd* state) {
  return ask(state, &State::setDefaultPresentationLUTShape);
}

bool TPresentationState_havePresentationLookupTable(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.presentation_lut.haveTable(); });
}

const char* TPresentationState_getPresentationLUTExplanation(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) -> const char* {
    // This is the text of the table itself, whichever type is selected at the moment. An empty one
    // is given as null.
    const std::string& text = s.presentation_lut.table().explanation;
    return text.empty() ? nullptr : text.c_str();
  });
}

const char* TPresentationState_getCurrentPresentationLUTExplanation(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.presentation_lut.getCurrentExplanation(); });
}

bool TPresentationState_getPresentationLookupTable(_TPresentationStateHnd* state, uint16_t* entries,
                                                   uint16_t* first_mapped, uint16_t* bits,
                                                   const uint16_t** data) {
  return call(
      false,
      [](State& s, auto&... results) {
        // As with getVOILUT, the result stays true without a usable table; 0 entries and null data
        // show that there is none.
        give_table(&s.presentation_lut.table(), results...);
        return true;
      },
      state, entries, first_mapped, bits, data);
}

bool TPresentationState_setPresentationLookupTable(_TPresentationStateHnd* state, DcmItem* item) {
  return call(
      false,
      [](State& s, DcmItem& i) {
        // Reads into a separate object, so an item that cannot be read leaves the state's present
        // LUT as it is. Only a successful read is moved into the state, which can still refuse it.
        DVPSPresentationLUT lut;
        const OFCondition read = lut.read(i);
        return read.good() ? s.setPresentationLUT(std::move(lut)) : read;
      },
      state, item);
}

bool TPresentationState_setPresentationLookupTable_1(_TPresentationStateHnd* state,
                                                     uint16_t entries, uint16_t first_mapped,
                                                     uint16_t bits, const uint16_t* data,
                                                     const char* explanation) {
  return ask(state, [&](State& s) {
    DVPSPresentationLUT lut;
    // The table is built and checked outside the state, as in the function above, so a refused one
    // changes nothing. A null explanation becomes an empty text.
    const OFCondition set = lut.setLUT(make_table(entries, first_mapped, bits, data, explanation));
    return set.good() ? s.setPresentationLUT(std::move(lut)) : set;
  });
}

bool TPresentationState_invertImage(_TPresentationStateHnd* state) {
  // Inversion is done by the presentation LUT, so neither the pixels of the image nor its VOI
  // transformation are touched here.
  return ask(state, [](State& s) { return s.presentation_lut.invert(); });
}

bool TPresentationState_isInverse(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.presentation_lut.isInverse(); });
}

uint32_t TPresentationState_getNumberOfFilterObjects(_TPresentationStateHnd* state) {
  // The same list serves getFilterObject and removeFilterObject, so indices run from 0 to one
  // below this number and must be asked for again after a removal.
  return ask(state, [](State& s) { return static_cast<std::uint32_t>(s.filters.size()); });
}

::PSFilterObject* TPresentationState_getFilterObject(_TPresentationStateHnd* state,
                                                     uint32_t index) {
  return ask(state, [&](State& s) { return handle(s.filters.at(index)); });
}

::PSFilterObject* TPresentationState_addFilterObject(_TPresentationStateHnd* state) {
  // Gives the address of the filter inside the state's own list. The caller can change it through
  // the handle but must not free it.
  return ask(state, [](State& s) { return handle(&s.filters.append()); });
}

bool TPresentationState_removeFilterObject(_TPresentationStateHnd* state, uint32_t index) {
  // Null from take means that there was nothing to remove and is reported as failure. Handles
  // obtained earlier for the removed filter must not be used afterwards.
  return ask(state, [&](State& s) { return s.filters.take(index) != nullptr; });
}
