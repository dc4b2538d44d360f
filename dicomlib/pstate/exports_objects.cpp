// The flat functions on single objects. Their handles and the classes behind them have the same
// names; here the names mean the handles.

#include <functional>

#include "dicomlib/pstate/ask.h"
#include "dicomlib/pstate/curves.h"
#include "dicomlib/pstate/filter_objects.h"
#include "dicomlib/pstate/graphic_objects.h"
#include "dicomlib/pstate/repeating_groups.h"

using quennic::ask;
using quennic::call;
using quennic::destroy;

namespace {

using Graphic = quennic::DVPSGraphicObject;
using Text = quennic::DVPSTextObject;
using Curve = quennic::DVPSCurve;
using Filter = quennic::PSFilterObject;

// A new object for the caller, or a copy of one.
template <class Handle, class... Source>
Handle* make(Source*... copied) {
  // The null is cast so that call knows the handle type to return. The same null is the answer
  // when there is nothing to copy from.
  return call(
      static_cast<Handle*>(nullptr),
      [](auto&... source) {
        // Without sources this is the default constructor, with one source the copy constructor,
        // as the source arrives as a reference to the class. Behind finds the class for the
        // handle. The object is made with new and belongs to the caller, who gives it back through
        // the matching _delete function.
        return reinterpret_cast<Handle*>(new typename quennic::Behind<Handle>::type(source...));
      },
      copied...);
}

// Asks with all arguments by reference; each of them is needed.
template <class Operation, class... Needed>
bool with(Operation operation, Needed*... needed) {
  // The pointers become references before the operation is run, and a missing one gives false.
  // std::invoke takes the first as the object of a member function and the rest as its arguments,
  // so plain values have to be passed by address.
  return call(
      false, [&](auto&... arguments) { return std::invoke(operation, arguments...); }, needed...);
}

// Texts and figures both have a new_drawing field, so one generic lambda serves both. It returns
// nothing; the bool from ask tells whether the assignment was made.
template <class Handle>
bool set_new_drawing(Handle* handle, bool is_new) {
  return ask(handle, [&](auto& object) { object.new_drawing = is_new; });
}

// The flat functions take doubles but points hold floats. The casts are needed because braces
// refuse a silent narrowing, and digits can be lost: 16777217.0 becomes 16777216.
Text::Point point(double x, double y) {
  return {static_cast<float>(x), static_cast<float>(y)};
}

// The member pointer chooses which string of the curve is wanted. The result points into the
// curve's own string, so it ends with the curve or with the next change of that string. A null
// curve gives an empty text, not null.
const char* text_of(DVPSCurve* curve, std::string Curve::*text) {
  return curve ? (quennic::open(*curve).*text).c_str() : "";
}

}  // namespace

DVPSGraphicObject* DVPSGraphicObject_new(void) {
  return make<DVPSGraphicObject>();
}

// The copy is an object of its own and needs its own call of DVPSGraphicObject_delete, apart from
// the one for its source.
DVPSGraphicObject* DVPSGraphicObject_CopyConstructor(DVPSGraphicObject* object) {
  return make<DVPSGraphicObject>(object);
}

// Meant for objects from _new or _CopyConstructor. A handle got from a presentation state refers
// to an object that the state holds, which is taken out with removeGraphicObject.
void DVPSGraphicObject_delete(DVPSGraphicObject* object) {
  destroy(object);
}

// Uses with and not ask because read wants the item as a reference; a null item is answered with
// false before read is reached.
bool DVPSGraphicObject_read(DVPSGraphicObject* object, DcmItem* item) {
  return with(&Graphic::read, object, item);
}

bool DVPSGraphicObject_write(DVPSGraphicObject* object, DcmItem* item) {
  return with(&Graphic::write, object, item);
}

int32_t DVPSGraphicObject_getAnnotationUnits(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getAnnotationUnits);
}

uint32_t DVPSGraphicObject_getNumberOfPoints(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getNumberOfPoints);
}

bool DVPSGraphicObject_getPoint(DVPSGraphicObject* object, uint32_t index, float* x, float* y) {
  // The address of index is taken just to fit the pointers that with expects; it is a local copy
  // and so is there for the whole call. Null x or y gives false, even if only one of them is
  // wanted.
  return with(&Graphic::getPoint, object, &index, x, y);
}

// The arguments are passed on as they stand, with data as a plain pointer, so points must not
// promise more than the array behind data holds.
bool DVPSGraphicObject_setData(DVPSGraphicObject* object, uint32_t points, const float* data,
                               int32_t annotation_units) {
  return ask(object, &Graphic::setData, points, data, annotation_units);
}

int32_t DVPSGraphicObject_getGraphicType(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getGraphicType);
}

bool DVPSGraphicObject_setGraphicType(DVPSGraphicObject* object, int32_t figure) {
  return ask(object, &Graphic::setGraphicType, figure);
}

bool DVPSGraphicObject_isFilled(DVPSGraphicObject* object) {
  return ask(object, &Graphic::isFilled);
}

bool DVPSGraphicObject_setFilled(DVPSGraphicObject* object, bool filled) {
  return ask(object, &Graphic::setFilled, filled);
}

const char* DVPSGraphicObject_getGraphicDetail(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getGraphicDetail);
}

void DVPSGraphicObject_setGraphicDetail(DVPSGraphicObject* object, const char* text) {
  ask(object, &Graphic::setGraphicDetail, text);
}

bool DVPSGraphicObject_getGraphicShowAnnotation(DVPSGraphicObject* object) {
  // This getter changes the object: the answer is stored as if the caller had set it, so later
  // questions find a set value. Asking with the bare member function would lose that.
  return ask(object, [](Graphic& figure) {
    const bool shown = figure.getGraphicShowAnnotation();
    figure.setGraphicShowAnnotation(shown);  // decided by the first question
    return shown;
  });
}

bool DVPSGraphicObject_setGraphicShowAnnotation(DVPSGraphicObject* object, bool shown) {
  return ask(object, &Graphic::setGraphicShowAnnotation, shown);
}

const char* DVPSGraphicObject_getGraphicAnnotationIdentifier(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getGraphicAnnotationIdentifier);
}

// What comes back is the string that the class returns, not a sign of success as with the bool
// setters.
const char* DVPSGraphicObject_setGraphicAnnotationIdentifier(DVPSGraphicObject* object,
                                                             const char* text) {
  return ask(object, &Graphic::setGraphicAnnotationIdentifier, text);
}

const char* DVPSGraphicObject_getGraphicAnnotationInstanceUID(DVPSGraphicObject* object) {
  return ask(object, &Graphic::getGraphicAnnotationInstanceUID);
}

const char* DVPSGraphicObject_setGraphicAnnotationInstanceUID(DVPSGraphicObject* object,
                                                              const char* uid) {
  return ask(object, &Graphic::setGraphicAnnotationInstanceUID, uid);
}

bool DVPSGraphicObject_getNewDrawing(DVPSGraphicObject* object) {
  // A pointer to a data member works here like one to a function: ask reads the field.
  return ask(object, &Graphic::new_drawing);
}

bool DVPSGraphicObject_setNewDrawing(DVPSGraphicObject* object, bool is_new) {
  return set_new_drawing(object, is_new);
}

DVPSTextObject* DVPSTextObject_new(void) {
  return make<DVPSTextObject>();
}

DVPSTextObject* DVPSTextObject_CopyConstructor(DVPSTextObject* object) {
  return make<DVPSTextObject>(object);
}

void DVPSTextObject_delete(DVPSTextObject* object) {
  destroy(object);
}

bool DVPSTextObject_read(DVPSTextObject* object, DcmItem* item) {
  return with(&Text::read, object, item);
}

bool DVPSTextObject_write(DVPSTextObject* object, DcmItem* item) {
  return with(&Text::write, object, item);
}

bool DVPSTextObject_setText(DVPSTextObject* object, const char* text) {
  return ask(object, &Text::setText, text);
}

const char* DVPSTextObject_getText(DVPSTextObject* object) {
  return ask(object, &Text::getText);
}

bool DVPSTextObject_haveBoundingBox(DVPSTextObject* object) {
  return ask(object, &Text::haveBoundingBox);
}

bool DVPSTextObject_setBoundingBox(DVPSTextObject* object, double tlhc_x, double tlhc_y,
                                   double brhc_x, double brhc_y, int32_t annotation_units,
                                   int32_t justification) {
  // The corners go in as two points, top left before bottom right, both made floats by point. Two
  // numbers after them follow the order of units, then justification.
  return ask(object, &Text::setBoundingBox, point(tlhc_x, tlhc_y), point(brhc_x, brhc_y),
             annotation_units, justification);
}

void DVPSTextObject_removeBoundingBox(DVPSTextObject* object) {
  ask(object, &Text::removeBoundingBox);
}

// The whole corner is fetched and one coordinate kept, so reading a box takes four calls. A
// coordinate alone does not tell whether there is a box; haveBoundingBox does.
float DVPSTextObject_getBoundingBoxTLHC_x(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxTLHC).x;
}

float DVPSTextObject_getBoundingBoxTLHC_y(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxTLHC).y;
}

float DVPSTextObject_getBoundingBoxBRHC_x(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxBRHC).x;
}

float DVPSTextObject_getBoundingBoxBRHC_y(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxBRHC).y;
}

int32_t DVPSTextObject_getBoundingBoxAnnotationUnits(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxAnnotationUnits);
}

int32_t DVPSTextObject_getBoundingBoxHorizontalJustification(DVPSTextObject* object) {
  return ask(object, &Text::getBoundingBoxHorizontalJustification);
}

bool DVPSTextObject_haveAnchorPoint(DVPSTextObject* object) {
  return ask(object, &Text::haveAnchorPoint);
}

// The coordinates lose precision to float on the way in, so getAnchorPoint_x may differ slightly
// from the x given here.
bool DVPSTextObject_setAnchorPoint(DVPSTextObject* object, double x, double y,
                                   int32_t annotation_units, bool visible) {
  return ask(object, &Text::setAnchorPoint, point(x, y), annotation_units, visible);
}

void DVPSTextObject_removeAnchorPoint(DVPSTextObject* object) {
  ask(object, &Text::removeAnchorPoint);
}

// As with the box, ask haveAnchorPoint first, since the number by itself does not show that a
// point was set.
float DVPSTextObject_getAnchorPoint_x(DVPSTextObject* object) {
  return ask(object, &Text::getAnchorPoint).x;
}

float DVPSTextObject_getAnchorPoint_y(DVPSTextObject* object) {
  return ask(object, &Text::getAnchorPoint).y;
}

int32_t DVPSTextObject_getAnchorPointAnnotationUnits(DVPSTextObject* object) {
  return ask(object, &Text::getAnchorPointAnnotationUnits);
}

bool DVPSTextObject_anchorPointIsVisible(DVPSTextObject* object) {
  return ask(object, &Text::anchorPointIsVisible);
}

bool DVPSTextObject_getShowText(DVPSTextObject* object) {
  return ask(object, &Text::getShowText);
}

bool DVPSTextObject_setShowText(DVPSTextObject* object, bool shown) {
  return ask(object, &Text::setShowText, shown);
}

const char* DVPSTextObject_getTextAnnotationIdentifier(DVPSTextObject* object) {
  return ask(object, &Text::getTextAnnotationIdentifier);
}

void DVPSTextObject_setTextAnnotationIdentifier(DVPSTextObject* object, const char* text) {
  ask(object, &Text::setTextAnnotationIdentifier, text);
}

const char* DVPSTextObject_getReferencedGraphicAnnotationInstanceUID(DVPSTextObject* object) {
  return ask(object, &Text::getReferencedGraphicAnnotationInstanceUID);
}

void DVPSTextObject_setReferencedGraphicAnnotationInstanceUID(DVPSTextObject* object,
                                                              const char* uid) {
  ask(object, &Text::setReferencedGraphicAnnotationInstanceUID, uid);
}

bool DVPSTextObject_getNewDrawing(DVPSTextObject* object) {
  return ask(object, &Text::new_drawing);
}

bool DVPSTextObject_setNewDrawing(DVPSTextObject* object, bool is_new) {
  return set_new_drawing(object, is_new);
}

DVPSCurve* DVPSCurve_new(void) {
  return make<DVPSCurve>();
}

DVPSCurve* DVPSCurve_CopyConstructor(DVPSCurve* curve) {
  return make<DVPSCurve>(curve);
}

void DVPSCurve_delete(DVPSCurve* curve) {
  destroy(curve);
}

// The caller counts groups from the first curve group and the class wants the full number. DICOM
// curve groups begin at 0x5000, so 4 stands for 0x5004.
bool DVPSCurve_read(DVPSCurve* curve, DcmItem* item, uint8_t group) {
  // call is used directly because the group must be added up first, while with would pass its
  // arguments on unchanged.
  return call(
      false,
      [&](Curve& read, DcmItem& image) {
        return read.read(image, quennic::kFirstCurveGroup + group);
      },
      curve, item);
}

// The opposite of the sum in DVPSCurve_read: the cast keeps the low byte, so 0x5004 gives 4, the
// number that read takes.
uint8_t DVPSCurve_getCurveGroup(DVPSCurve* curve) {
  return static_cast<uint8_t>(ask(curve, &Curve::group));
}

uint32_t DVPSCurve_getNumberOfPoints(DVPSCurve* curve) {
  return ask(curve, &Curve::getNumberOfPoints);
}

int32_t DVPSCurve_getTypeOfData(DVPSCurve* curve) {
  return ask(curve, &Curve::type);
}

// Both targets are needed, as for the points of figures, but here they are doubles.
bool DVPSCurve_getPoint(DVPSCurve* curve, uint32_t index, double* x, double* y) {
  return with(&Curve::getPoint, curve, &index, x, y);
}

// The four texts of a curve share text_of. The caller must not free the result, and should copy it
// to keep it beyond the curve.
const char* DVPSCurve_getCurveDescription(DVPSCurve* curve) {
  return text_of(curve, &Curve::description);
}

const char* DVPSCurve_getCurveLabel(DVPSCurve* curve) {
  return text_of(curve, &Curve::label);
}

const char* DVPSCurve_getCurveAxisUnitsX(DVPSCurve* curve) {
  return text_of(curve, &Curve::axis_units_x);
}

const char* DVPSCurve_getCurveAxisUnitsY(DVPSCurve* curve) {
  return text_of(curve, &Curve::axis_units_y);
}

// The caller owns the new filter and ends it with PSFilterObject_delete.
PSFilterObject* PSFilterObject_new(void) {
  return make<PSFilterObject>();
}

void PSFilterObject_delete(PSFilterObject* filter) {
  destroy(filter);
}

bool PSFilterObject_read(PSFilterObject* filter, DcmItem* item) {
  return with(&Filter::read, filter, item);
}

bool PSFilterObject_write(PSFilterObject* filter, DcmItem* item) {
  return with(&Filter::write, filter, item);
}

// The type comes in as 16 bits here but goes out as 32 bits in getFilter, so callers need
// variables of different widths for the two.
bool PSFilterObject_setFilter(PSFilterObject* filter, int16_t type, const char* name,
                              int32_t kernel_sum, int16_t size, const int32_t* kernel) {
  return ask(filter, &Filter::setFilter, type, name, kernel_sum, size, kernel);
}

// All five targets must be given; one null among them makes the result false. For name and kernel
// the caller gets pointers and not filled buffers, so size is needed to know how far the kernel
// may be read.
bool PSFilterObject_getFilter(PSFilterObject* filter, int32_t* type, const char** name,
                              int32_t* kernel_sum, int16_t* size, const int32_t** kernel) {
  return with(&Filter::getFilter, filter, type, name, kernel_sum, size, kernel);
}
