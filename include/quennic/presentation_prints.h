/* Prints of presentation states, and pictures of the attached image.
 *
 * A state renders nothing: whoever displays images reads from the state how. So the functions of
 * the last section have no picture to tell about, and always say so: false, 0 or null, also in
 * their results. */
#ifndef QUENNIC_PRESENTATION_PRINTS_H
#define QUENNIC_PRESENTATION_PRINTS_H

#include "presentation_states.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Patient and source images, for the object of a print. */
QUENNIC_API bool TPresentationState_writeHardcopyImageAttributes(_TPresentationStateHnd* state,
                                                                 DcmItem* item);

/* The presentation LUT; inverted where the attached image is bright at low values. */
QUENNIC_API bool TPresentationState_writePresentationLUTforPrint(_TPresentationStateHnd* state,
                                                                 DcmItem* item);

/* Width of a printed pixel by its height. */
QUENNIC_API double TPresentationState_getPrintBitmapPixelAspectRatio(_TPresentationStateHnd* state);

/* 0 is no limit. Limits that leave no room for any picture are refused. */
QUENNIC_API bool TPresentationState_setMinimumPrintBitmapWidthHeight(_TPresentationStateHnd* state,
                                                                     uint32_t width,
                                                                     uint32_t height);
/* Each limit has to fit the one already set, so the order matters when both move. To go from
   500..1000 to 2000..4000, raise the maximum first: a minimum of 2000 against a maximum of 1000
   leaves no room and is refused. */
QUENNIC_API bool TPresentationState_setMaximumPrintBitmapWidthHeight(_TPresentationStateHnd* state,
                                                                     uint32_t width,
                                                                     uint32_t height);

/* A 16-bit P-value as a driving level of 8 or 12 bits; 0 for other depths. */
QUENNIC_API uint16_t TPresentationState_convertPValueToDDL(_TPresentationStateHnd* state,
                                                           uint16_t p_value, uint32_t bits);

/* A number that callers may keep with the state. */
QUENNIC_API int32_t TPresentationState_getDisplayTransform(_TPresentationStateHnd* state);
/* The result is an int32_t, not the bool of the setters above, so do not test it as success or
   failure. */
QUENNIC_API int32_t TPresentationState_setDisplayTransform(_TPresentationStateHnd* state,
                                                           int32_t value);

/* --- Pictures --- */

QUENNIC_API bool TPresentationState_getPixelData(_TPresentationStateHnd* state, const void** pixels,
                                                 uint32_t* width, uint32_t* height);
/* The same request with memory of the caller's instead of a pointer handed out. It needs a name of
   its own because functions with C linkage cannot be overloaded. */
QUENNIC_API bool TPresentationState_getPixelData_1(_TPresentationStateHnd* state, void* buffer,
                                                   uint32_t size);
/* Gives false and a width of 0, so test the result before dividing by the width or allocating from
   it. */
QUENNIC_API bool TPresentationState_getImageWidth(_TPresentationStateHnd* state, uint32_t* width);
QUENNIC_API bool TPresentationState_getImageHeight(_TPresentationStateHnd* state, uint32_t* height);
/* These two leave the caller's values as they are. */
QUENNIC_API bool TPresentationState_getImageMinMaxPixelRange(_TPresentationStateHnd* state,
                                                             double* least, double* most);
/* Since nothing is written, variables that held 0 and 4095 before the call still hold them after
   it. Set them beforehand or heed the false; otherwise they are read uninitialised. */
QUENNIC_API bool TPresentationState_getImageMinMaxPixelValue(_TPresentationStateHnd* state,
                                                             double* least, double* most);
/* False whatever the gamma and applicability, so a caller cannot count on a curve being in the
   state afterwards. */
QUENNIC_API bool TPresentationState_setGammaVOILUT(_TPresentationStateHnd* state, double gamma,
                                                   int32_t applicability);

/* Check for 0 before allocating: malloc(0) may return null or a pointer that must not be read
   through. */
QUENNIC_API uint32_t TPresentationState_getPrintBitmapSize(_TPresentationStateHnd* state);
/* The limits set above do not show here: with a minimum of 1000 x 1000, width and height still
   come back as 0. */
QUENNIC_API bool TPresentationState_getPrintBitmapWidthHeight(_TPresentationStateHnd* state,
                                                              uint32_t* width, uint32_t* height);
QUENNIC_API bool TPresentationState_getPrintBitmapWidth(_TPresentationStateHnd* state,
                                                        uint32_t* width);
QUENNIC_API bool TPresentationState_getPrintBitmapHeight(_TPresentationStateHnd* state,
                                                         uint32_t* height);
/* The text comes back as null, not as an empty string, so it must not go to strlen or a %s
   unchecked. */
QUENNIC_API bool TPresentationState_getPrintBitmapRequestedImageSize(_TPresentationStateHnd* state,
                                                                     const char** text);
/* After the false there is no bitmap in the buffer to print, whichever way inverse_lut is set. */
QUENNIC_API bool TPresentationState_getPrintBitmap(_TPresentationStateHnd* state, void* buffer,
                                                   uint32_t size, bool inverse_lut);

/* False for any limits, with or without clipping; the preview functions below answer the same
   whether or not this was called. */
QUENNIC_API bool TPresentationState_createPreviewImage(_TPresentationStateHnd* state,
                                                       uint32_t most_width, uint32_t most_height,
                                                       bool clip);
/* Returns nothing, so it cannot report that there was no preview. No matching create call is
   needed before it. */
QUENNIC_API void TPresentationState_deletePreviewImage(_TPresentationStateHnd* state);
QUENNIC_API uint32_t TPresentationState_getPreviewImageSize(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_getPreviewImageWidthHeight(_TPresentationStateHnd* state,
                                                               uint32_t* width, uint32_t* height);
QUENNIC_API bool TPresentationState_getPreviewImageWidth(_TPresentationStateHnd* state,
                                                         uint32_t* width);
QUENNIC_API bool TPresentationState_getPreviewImageHeight(_TPresentationStateHnd* state,
                                                          uint32_t* height);
/* The size to allocate for would come from getPreviewImageSize, which is 0, so a caller that
   checks it first never gets here. */
QUENNIC_API bool TPresentationState_getPreviewImageBitmap(_TPresentationStateHnd* state,
                                                          void* buffer, uint32_t size);

/* Overlays as pictures, and those that only the image has. */
QUENNIC_API bool TPresentationState_getOverlayData(_TPresentationStateHnd* state, uint32_t layer,
                                                   uint32_t index, const void** data,
                                                   uint32_t* width, uint32_t* height,
                                                   uint32_t* left, uint32_t* top, bool* is_roi,
                                                   uint16_t* foreground, uint32_t bits);
/* False here is no verdict on the overlay. Whether one already serves as a shutter is asked with
   overlayIsBitmapShutter. */
QUENNIC_API bool TPresentationState_overlayIsSuitableAsBitmapShutter(_TPresentationStateHnd* state,
                                                                     uint32_t index);
QUENNIC_API bool TPresentationState_activateOverlayAsBitmapShutter(_TPresentationStateHnd* state,
                                                                   uint32_t index);
/* 0 even if the attached image has overlay groups, so a loop over the indices does not run. */
QUENNIC_API uint32_t TPresentationState_getNumberOfOverlaysInImage(_TPresentationStateHnd* state);
/* 0 is no overlay group, as those start at 0x6000. Do not pass it on as new_group to
   addOverlayToPresentationState, where 0 asks for the first free group. */
QUENNIC_API uint16_t TPresentationState_getOverlayInImageGroup(_TPresentationStateHnd* state,
                                                               uint32_t index);
/* Null, unlike the label of a curve, which is empty where the image has none. */
QUENNIC_API const char* TPresentationState_getOverlayInImageLabel(_TPresentationStateHnd* state,
                                                                  uint32_t index);
QUENNIC_API const char* TPresentationState_getOverlayInImageDescription(
    _TPresentationStateHnd* state, uint32_t index);
/* False does not tell that the overlay is something other than a region of interest. */
QUENNIC_API bool TPresentationState_overlayInImageIsROI(_TPresentationStateHnd* state,
                                                        uint32_t index);

/* -1. */
QUENNIC_API int32_t
TPresentationState_getOverlayInImageActivationLayer(_TPresentationStateHnd* state, uint32_t index);
/* To show an overlay of an image on a layer, copy it with addOverlayToPresentationState, then pass
   its index in the state to activateOverlayInPresentationState. */
QUENNIC_API bool TPresentationState_activateOverlayInImage(_TPresentationStateHnd* state,
                                                           uint32_t layer, uint32_t index);

#ifdef __cplusplus
}
#endif

#endif
