/* Graphic layers of presentation states and what is drawn on them. The rules are those of
 * presentation_states.h; layers and what lies on them are named by their places in the lists. */
#ifndef QUENNIC_PRESENTATION_LAYERS_H
#define QUENNIC_PRESENTATION_LAYERS_H

#include "presentation_states.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Layers, the ones of lower order are drawn first --- */

/* Puts the list in the order of the layers. */
QUENNIC_API void TPresentationState_sortGraphicLayers(_TPresentationStateHnd* state);
QUENNIC_API uint32_t TPresentationState_getNumberOfGraphicLayers(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getGraphicLayerName(_TPresentationStateHnd* state,
                                                               uint32_t layer);
QUENNIC_API const char* TPresentationState_getGraphicLayerDescription(_TPresentationStateHnd* state,
                                                                      uint32_t layer);

/* -1 when there is none of this name. */
QUENNIC_API int32_t TPresentationState_getGraphicLayerIndex(_TPresentationStateHnd* state,
                                                            const char* name);

/* No two layers have the same name. What lies on a layer follows it, and goes with it. */
QUENNIC_API bool TPresentationState_addGraphicLayer(_TPresentationStateHnd* state, const char* name,
                                                    const char* description);
QUENNIC_API bool TPresentationState_removeGraphicLayer(_TPresentationStateHnd* state,
                                                       uint32_t layer);
QUENNIC_API bool TPresentationState_setGraphicLayerName(_TPresentationStateHnd* state,
                                                        uint32_t layer, const char* name);
QUENNIC_API bool TPresentationState_setGraphicLayerDescription(_TPresentationStateHnd* state,
                                                               uint32_t layer, const char* text);
QUENNIC_API bool TPresentationState_toFrontGraphicLayer(_TPresentationStateHnd* state,
                                                        uint32_t layer);
QUENNIC_API bool TPresentationState_toBackGraphicLayer(_TPresentationStateHnd* state,
                                                       uint32_t layer);
QUENNIC_API bool TPresentationState_exchangeGraphicLayers(_TPresentationStateHnd* state,
                                                          uint32_t first, uint32_t second);

/* The gray value or color to draw in, 0 to 65535. One is told by the other where only that is set.
 */
QUENNIC_API bool TPresentationState_haveGraphicLayerRecommendedDisplayValue(
    _TPresentationStateHnd* state, uint32_t layer);
QUENNIC_API bool TPresentationState_getGraphicLayerRecommendedDisplayValueGray(
    _TPresentationStateHnd* state, uint32_t layer, uint16_t* gray);
QUENNIC_API bool TPresentationState_getGraphicLayerRecommendedDisplayValueRGB(
    _TPresentationStateHnd* state, uint32_t layer, uint16_t* red, uint16_t* green, uint16_t* blue);
QUENNIC_API bool TPresentationState_setGraphicLayerRecommendedDisplayValueGray(
    _TPresentationStateHnd* state, uint32_t layer, uint16_t gray);
QUENNIC_API bool TPresentationState_setGraphicLayerRecommendedDisplayValueRGB(
    _TPresentationStateHnd* state, uint32_t layer, uint16_t red, uint16_t green, uint16_t blue);
QUENNIC_API void TPresentationState_removeGraphicLayerRecommendedDisplayValue(
    _TPresentationStateHnd* state, uint32_t layer, bool rgb, bool monochrome);

/* --- Texts and figures that the attached image and frame show on a layer --- */

QUENNIC_API uint32_t TPresentationState_getNumberOfTextObjects(_TPresentationStateHnd* state,
                                                               uint32_t layer);
QUENNIC_API uint32_t TPresentationState_getNumberOfGraphicObjects(_TPresentationStateHnd* state,
                                                                  uint32_t layer);
QUENNIC_API DVPSTextObject* TPresentationState_getTextObject(_TPresentationStateHnd* state,
                                                             uint32_t layer, uint32_t index);
QUENNIC_API DVPSGraphicObject* TPresentationState_getGraphicObject(_TPresentationStateHnd* state,
                                                                   uint32_t layer, uint32_t index);
QUENNIC_API DVPSTextObject* TPresentationState_addTextObject(_TPresentationStateHnd* state,
                                                             uint32_t layer, int32_t applicability);
QUENNIC_API DVPSGraphicObject* TPresentationState_addGraphicObject(_TPresentationStateHnd* state,
                                                                   uint32_t layer,
                                                                   int32_t applicability);
QUENNIC_API bool TPresentationState_removeTextObject(_TPresentationStateHnd* state, uint32_t layer,
                                                     uint32_t index);
QUENNIC_API bool TPresentationState_removeGraphicObject(_TPresentationStateHnd* state,
                                                        uint32_t layer, uint32_t index);
QUENNIC_API bool TPresentationState_moveTextObject(_TPresentationStateHnd* state,
                                                   uint32_t old_layer, uint32_t index,
                                                   uint32_t new_layer, int32_t applicability);
QUENNIC_API bool TPresentationState_moveGraphicObject(_TPresentationStateHnd* state,
                                                      uint32_t old_layer, uint32_t index,
                                                      uint32_t new_layer, int32_t applicability);

/* The text that belongs to the figure with this instance UID; -1 for none. */
QUENNIC_API int32_t TPresentationState_getTextObjectIndexByReferencedUID(
    _TPresentationStateHnd* state, const char* uid, uint32_t layer);

/* Whether anything on the layer is for some images only. */
QUENNIC_API bool TPresentationState_isImageReferencedInGraphicObject(_TPresentationStateHnd* state,
                                                                     uint32_t layer);

/* Changes what the texts and figures of the layer are meant for. */
QUENNIC_API bool TPresentationState_addImageReferenceInGraphicObject(_TPresentationStateHnd* state,
                                                                     uint32_t layer,
                                                                     int32_t applicability);

/* --- Curves of the attached image, and those that a layer shows --- */

QUENNIC_API uint32_t TPresentationState_getNumberOfCurvesInImage(_TPresentationStateHnd* state);
QUENNIC_API DVPSCurve* TPresentationState_getCurveInImage(_TPresentationStateHnd* state,
                                                          uint32_t index);
QUENNIC_API uint32_t TPresentationState_getNumberOfCurves(_TPresentationStateHnd* state,
                                                          uint32_t layer);

/* Null, too, when the attached image lacks the curve. */
QUENNIC_API DVPSCurve* TPresentationState_getCurve(_TPresentationStateHnd* state, uint32_t layer,
                                                   uint32_t index);
QUENNIC_API bool TPresentationState_addCurve(_TPresentationStateHnd* state, uint32_t layer,
                                             uint32_t index_in_image);
QUENNIC_API bool TPresentationState_removeCurve(_TPresentationStateHnd* state, uint32_t layer,
                                                uint32_t index);
QUENNIC_API bool TPresentationState_moveCurve(_TPresentationStateHnd* state, uint32_t old_layer,
                                              uint32_t index, uint32_t new_layer);

/* --- Overlays that the state holds --- */

QUENNIC_API uint32_t
TPresentationState_getNumberOfOverlaysInPresentationState(_TPresentationStateHnd* state);

/* 0x6000, 0x6002 ... 0x601E. */
QUENNIC_API uint16_t TPresentationState_getOverlayInPresentationStateGroup(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API const char* TPresentationState_getOverlayInPresentationStateLabel(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API const char* TPresentationState_getOverlayInPresentationStateDescription(
    _TPresentationStateHnd* state, uint32_t index);

/* The layer that shows it; -1 for none. */
QUENNIC_API int32_t TPresentationState_getOverlayInPresentationStateActivationLayer(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API bool TPresentationState_overlayInPresentationStateIsROI(_TPresentationStateHnd* state,
                                                                    uint32_t index);
QUENNIC_API bool TPresentationState_overlayIsBitmapShutter(_TPresentationStateHnd* state,
                                                           uint32_t index);

/* Copies the overlay of a group of `item`; new group 0 is the first free one. */
QUENNIC_API bool TPresentationState_addOverlayToPresentationState(_TPresentationStateHnd* state,
                                                                  DcmItem* item,
                                                                  uint16_t group_in_item,
                                                                  uint16_t new_group);
QUENNIC_API bool TPresentationState_removeOverlayFromPresentationState(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API bool TPresentationState_changeOverlayGroupInPresentationState(
    _TPresentationStateHnd* state, uint32_t index, uint16_t new_group);

/* --- Overlays that a layer shows --- */

QUENNIC_API bool TPresentationState_activateOverlayInPresentationState(
    _TPresentationStateHnd* state, uint32_t layer, uint32_t index);
QUENNIC_API bool TPresentationState_deactivateOverlay(_TPresentationStateHnd* state, uint32_t layer,
                                                      uint32_t index);
QUENNIC_API bool TPresentationState_moveOverlay(_TPresentationStateHnd* state, uint32_t old_layer,
                                                uint32_t index, uint32_t new_layer);
QUENNIC_API uint32_t TPresentationState_getNumberOfActiveOverlays(_TPresentationStateHnd* state,
                                                                  uint32_t layer);
QUENNIC_API uint16_t TPresentationState_getActiveOverlayGroup(_TPresentationStateHnd* state,
                                                              uint32_t layer, uint32_t index);
QUENNIC_API const char* TPresentationState_getActiveOverlayLabel(_TPresentationStateHnd* state,
                                                                 uint32_t layer, uint32_t index);
QUENNIC_API const char* TPresentationState_getActiveOverlayDescription(
    _TPresentationStateHnd* state, uint32_t layer, uint32_t index);
QUENNIC_API bool TPresentationState_activeOverlayIsROI(_TPresentationStateHnd* state,
                                                       uint32_t layer, uint32_t index);

#ifdef __cplusplus
}
#endif

#endif
