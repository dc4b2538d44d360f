/* Parts of a presentation state: what is drawn on images, and the filters they pass before.
 *
 * An object that a state hands out is the state's: it stays until it is removed or moved, or the
 * state is cleared, read again or freed. One from ..._new or ..._CopyConstructor is the caller's,
 * who frees it with the family's ..._delete; null is nothing to free. Texts and arrays that getters
 * hand out are the object's and stay until it changes. Results of type bool tell whether the call
 * succeeded. */
#ifndef QUENNIC_PRESENTATION_OBJECTS_H
#define QUENNIC_PRESENTATION_OBJECTS_H

#include "base.h"

typedef struct DVPSGraphicObject DVPSGraphicObject;
typedef struct DVPSTextObject DVPSTextObject;
typedef struct DVPSCurve DVPSCurve;
typedef struct PSFilterObject PSFilterObject;

#ifdef __cplusplus
extern "C" {
#endif

/* What coordinates count, from the top left-hand corner: pixels of the image, or parts of the
 * displayed area from 0 to 1. */
enum QuennicAnnotationUnits { QUENNIC_UNITS_PIXEL = 0, QUENNIC_UNITS_DISPLAY = 1 };

enum QuennicFigure {
  QUENNIC_FIGURE_POINT = 0,
  QUENNIC_FIGURE_POLYLINE = 1, /* also what is none of the others */
  QUENNIC_FIGURE_INTERPOLATED = 2,
  QUENNIC_FIGURE_CIRCLE = 3,
  QUENNIC_FIGURE_ELLIPSE = 4,
  QUENNIC_FIGURE_COBB_ANGLE = 5
};

enum QuennicTextJustification {
  QUENNIC_TEXT_LEFT = 0,
  QUENNIC_TEXT_RIGHT = 1,
  QUENNIC_TEXT_CENTER = 2
};

enum QuennicCurveType { QUENNIC_CURVE_ROI = 0, QUENNIC_CURVE_POLY = 1 };

/* Figures. */
QUENNIC_API DVPSGraphicObject* DVPSGraphicObject_new(void);

/* The copy is a figure of its own: it has no annotation identifier and no instance UID. */
QUENNIC_API DVPSGraphicObject* DVPSGraphicObject_CopyConstructor(DVPSGraphicObject* object);
QUENNIC_API void DVPSGraphicObject_delete(DVPSGraphicObject* object);

/* `item` belongs to a Graphic Object Sequence (0070,0009). */
QUENNIC_API bool DVPSGraphicObject_read(DVPSGraphicObject* object, DcmItem* item);
QUENNIC_API bool DVPSGraphicObject_write(DVPSGraphicObject* object, DcmItem* item);

QUENNIC_API int32_t DVPSGraphicObject_getAnnotationUnits(DVPSGraphicObject* object);
QUENNIC_API uint32_t DVPSGraphicObject_getNumberOfPoints(DVPSGraphicObject* object);
QUENNIC_API bool DVPSGraphicObject_getPoint(DVPSGraphicObject* object, uint32_t index, float* x,
                                            float* y);

/* `data` holds x and y of each point; 1 to 65535 points. */
QUENNIC_API bool DVPSGraphicObject_setData(DVPSGraphicObject* object, uint32_t points,
                                           const float* data, int32_t annotation_units);
QUENNIC_API int32_t DVPSGraphicObject_getGraphicType(DVPSGraphicObject* object);
QUENNIC_API bool DVPSGraphicObject_setGraphicType(DVPSGraphicObject* object, int32_t figure);
QUENNIC_API bool DVPSGraphicObject_isFilled(DVPSGraphicObject* object);
QUENNIC_API bool DVPSGraphicObject_setFilled(DVPSGraphicObject* object, bool filled);
QUENNIC_API const char* DVPSGraphicObject_getGraphicDetail(DVPSGraphicObject* object);
QUENNIC_API void DVPSGraphicObject_setGraphicDetail(DVPSGraphicObject* object, const char* text);

/* Whether the measured value is shown beside the figure. Until it is set, a figure with an instance
 * UID shows it. */
QUENNIC_API bool DVPSGraphicObject_getGraphicShowAnnotation(DVPSGraphicObject* object);
QUENNIC_API bool DVPSGraphicObject_setGraphicShowAnnotation(DVPSGraphicObject* object, bool shown);

/* The kind of measurement and its UID, by which text objects refer to it. The setters return the
 * text, or null for a null or empty one, which changes nothing. */
QUENNIC_API const char* DVPSGraphicObject_getGraphicAnnotationIdentifier(DVPSGraphicObject* object);
QUENNIC_API const char* DVPSGraphicObject_setGraphicAnnotationIdentifier(DVPSGraphicObject* object,
                                                                         const char* text);
QUENNIC_API const char* DVPSGraphicObject_getGraphicAnnotationInstanceUID(
    DVPSGraphicObject* object);
QUENNIC_API const char* DVPSGraphicObject_setGraphicAnnotationInstanceUID(DVPSGraphicObject* object,
                                                                          const char* uid);

/* A mark for the caller, which is not stored in files. */
QUENNIC_API bool DVPSGraphicObject_getNewDrawing(DVPSGraphicObject* object);
QUENNIC_API bool DVPSGraphicObject_setNewDrawing(DVPSGraphicObject* object, bool is_new);

/* Texts, placed by a box, an anchor point or both. */
QUENNIC_API DVPSTextObject* DVPSTextObject_new(void);

/* The copy belongs to no figure: it has none of the attributes that the last functions set. */
QUENNIC_API DVPSTextObject* DVPSTextObject_CopyConstructor(DVPSTextObject* object);
QUENNIC_API void DVPSTextObject_delete(DVPSTextObject* object);

/* `item` belongs to a Text Object Sequence (0070,0008). */
QUENNIC_API bool DVPSTextObject_read(DVPSTextObject* object, DcmItem* item);
QUENNIC_API bool DVPSTextObject_write(DVPSTextObject* object, DcmItem* item);

/* An empty text is refused. */
QUENNIC_API bool DVPSTextObject_setText(DVPSTextObject* object, const char* text);
QUENNIC_API const char* DVPSTextObject_getText(DVPSTextObject* object);

/* TLHC is the top left-hand corner of the box, BRHC the bottom right-hand one. Coordinates are 0
 * where there is no box or no anchor point. */
QUENNIC_API bool DVPSTextObject_haveBoundingBox(DVPSTextObject* object);
QUENNIC_API bool DVPSTextObject_setBoundingBox(DVPSTextObject* object, double tlhc_x, double tlhc_y,
                                               double brhc_x, double brhc_y,
                                               int32_t annotation_units, int32_t justification);
QUENNIC_API void DVPSTextObject_removeBoundingBox(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getBoundingBoxTLHC_x(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getBoundingBoxTLHC_y(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getBoundingBoxBRHC_x(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getBoundingBoxBRHC_y(DVPSTextObject* object);
QUENNIC_API int32_t DVPSTextObject_getBoundingBoxAnnotationUnits(DVPSTextObject* object);
QUENNIC_API int32_t DVPSTextObject_getBoundingBoxHorizontalJustification(DVPSTextObject* object);

QUENNIC_API bool DVPSTextObject_haveAnchorPoint(DVPSTextObject* object);
QUENNIC_API bool DVPSTextObject_setAnchorPoint(DVPSTextObject* object, double x, double y,
                                               int32_t annotation_units, bool visible);
QUENNIC_API void DVPSTextObject_removeAnchorPoint(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getAnchorPoint_x(DVPSTextObject* object);
QUENNIC_API float DVPSTextObject_getAnchorPoint_y(DVPSTextObject* object);
QUENNIC_API int32_t DVPSTextObject_getAnchorPointAnnotationUnits(DVPSTextObject* object);
QUENNIC_API bool DVPSTextObject_anchorPointIsVisible(DVPSTextObject* object);

/* A text is shown unless it was hidden. */
QUENNIC_API bool DVPSTextObject_getShowText(DVPSTextObject* object);
QUENNIC_API bool DVPSTextObject_setShowText(DVPSTextObject* object, bool shown);

/* The figure that the text belongs to, by its instance UID. A null or empty text changes nothing.
 */
QUENNIC_API const char* DVPSTextObject_getTextAnnotationIdentifier(DVPSTextObject* object);
QUENNIC_API void DVPSTextObject_setTextAnnotationIdentifier(DVPSTextObject* object,
                                                            const char* text);
QUENNIC_API const char* DVPSTextObject_getReferencedGraphicAnnotationInstanceUID(
    DVPSTextObject* object);
QUENNIC_API void DVPSTextObject_setReferencedGraphicAnnotationInstanceUID(DVPSTextObject* object,
                                                                          const char* uid);

QUENNIC_API bool DVPSTextObject_getNewDrawing(DVPSTextObject* object);
QUENNIC_API bool DVPSTextObject_setNewDrawing(DVPSTextObject* object, bool is_new);

/* Curves of an image. Their texts are empty, never null, where the image has none. */
QUENNIC_API DVPSCurve* DVPSCurve_new(void);
QUENNIC_API DVPSCurve* DVPSCurve_CopyConstructor(DVPSCurve* curve);
QUENNIC_API void DVPSCurve_delete(DVPSCurve* curve);

/* Reads the group 0x5000 + `group` of an image. */
QUENNIC_API bool DVPSCurve_read(DVPSCurve* curve, DcmItem* item, uint8_t group);
QUENNIC_API uint8_t DVPSCurve_getCurveGroup(DVPSCurve* curve);
QUENNIC_API uint32_t DVPSCurve_getNumberOfPoints(DVPSCurve* curve);
QUENNIC_API int32_t DVPSCurve_getTypeOfData(DVPSCurve* curve);
QUENNIC_API bool DVPSCurve_getPoint(DVPSCurve* curve, uint32_t index, double* x, double* y);
QUENNIC_API const char* DVPSCurve_getCurveDescription(DVPSCurve* curve);
QUENNIC_API const char* DVPSCurve_getCurveLabel(DVPSCurve* curve);
QUENNIC_API const char* DVPSCurve_getCurveAxisUnitsX(DVPSCurve* curve);
QUENNIC_API const char* DVPSCurve_getCurveAxisUnitsY(DVPSCurve* curve);

/* Filters: type 0 is a convolution with a kernel of size x size values, divided by its sum; 1 to 4
 * are neighbourhood filters, which have no kernel. */
QUENNIC_API PSFilterObject* PSFilterObject_new(void);
QUENNIC_API void PSFilterObject_delete(PSFilterObject* filter);
QUENNIC_API bool PSFilterObject_read(PSFilterObject* filter, DcmItem* item);
QUENNIC_API bool PSFilterObject_write(PSFilterObject* filter, DcmItem* item);
QUENNIC_API bool PSFilterObject_setFilter(PSFilterObject* filter, int16_t type, const char* name,
                                          int32_t kernel_sum, int16_t size, const int32_t* kernel);

/* `kernel` is left alone for types other than 0, whose sum is 1. */
QUENNIC_API bool PSFilterObject_getFilter(PSFilterObject* filter, int32_t* type, const char** name,
                                          int32_t* kernel_sum, int16_t* size,
                                          const int32_t** kernel);

#ifdef __cplusplus
}
#endif

#endif
