/* Presentation states: how images of a study are to be seen. What is changed in a state reaches a
 * data object when the state is written into it.
 *
 * A state is the caller's. Figures, texts, curves and filters that it hands out are its own; see
 * presentation_objects.h. Texts and arrays that it hands out are its own, too, and stay until the
 * next change of the state; a text is null when there is none. Results of type bool tell whether
 * the call succeeded. A null state gives the empty result.
 *
 * Lists count from 0. Where a function has no list or image to name, it means the attached image
 * and its selected frame. */
#ifndef QUENNIC_PRESENTATION_STATES_H
#define QUENNIC_PRESENTATION_STATES_H

#include "base.h"
#include "presentation_objects.h"

typedef struct _TPresentationStateHnd _TPresentationStateHnd;

#ifdef __cplusplus
extern "C" {
#endif

/* What a change is meant for. */
enum QuennicApplicability {
  QUENNIC_CURRENT_FRAME = 0,
  QUENNIC_CURRENT_IMAGE = 1,
  QUENNIC_ALL_IMAGES = 2
};

/* --- The state and the data objects that it is read from and written into --- */

QUENNIC_API _TPresentationStateHnd* TPresentationState_new(void);

/* With `validate` an object that breaks the rules for presentation states is refused; what is wrong
 * stands in the log. Without it the state takes what can be read, also of an image. */
QUENNIC_API _TPresentationStateHnd* TPresentationState_open(_DcmFileFormatHnd* object,
                                                            bool validate);
QUENNIC_API bool TPresentationState_read(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                                         bool validate);

/* Both free a state; null is nothing to free. */
QUENNIC_API void TPresentationState_delete(_TPresentationStateHnd* state);
QUENNIC_API void TPresentationState_close(_TPresentationStateHnd* state);

/* Creates a state for an image and writes it into `target`, which becomes a presentation state. */
QUENNIC_API bool TPresentationState_copyFromImage(_DcmFileFormatHnd* image,
                                                  _DcmFileFormatHnd* target,
                                                  _TPresentationStateHnd** state);

/* The state of an image anew, with what the caller chooses to take over from it.
 * `overlay_activation`: 0 none, 1 show the image's, 2 copy them into the state. `voi_activation`: 0
 * none, 1 rather the window, 2 rather the look-up table. `layering`: 0 one layer, 1 one for
 * overlays and one for curves, 2 one for each. The texts tell where the image can be had; each may
 * be null. */
QUENNIC_API bool TPresentationState_createFromImage(_TPresentationStateHnd* state, DcmItem* image,
                                                    int32_t overlay_activation,
                                                    int32_t voi_activation, bool curve_activation,
                                                    bool shutter_activation,
                                                    bool presentation_activation, int32_t layering,
                                                    const char* ae_title, const char* file_set_id,
                                                    const char* file_set_uid);

/* Writes all of a state into a new object. In one that is a state already it replaces how images
 * are seen; patient, study and series stay. TPresentationState_save gives it a new SOP Instance UID
 * and saves it to a file. */
QUENNIC_API bool TPresentationState_write(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                                          bool replace_sop_instance_uid);
QUENNIC_API bool TPresentationState_save(_TPresentationStateHnd* state, _DcmFileFormatHnd* object,
                                         const char* file_name);

QUENNIC_API void TPresentationState_clear(_TPresentationStateHnd* state);

QUENNIC_API const char* TPresentationState_getSOPClassUID(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getInstanceUID(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_createInstanceUID(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getPresentationLabel(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getPresentationDescription(
    _TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getPresentationCreatorsName(
    _TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setPresentationLabel(_TPresentationStateHnd* state,
                                                         const char* text);
QUENNIC_API bool TPresentationState_setPresentationDescription(_TPresentationStateHnd* state,
                                                               const char* text);
QUENNIC_API bool TPresentationState_setPresentationCreatorsName(_TPresentationStateHnd* state,
                                                                const char* text);

/* As DICOM writes them: "20261224", "183000". */
QUENNIC_API bool TPresentationState_setCreationDateTime(_TPresentationStateHnd* state,
                                                        const char* date, const char* time);

/* The character set that a new object is written in. A code is the place of the set in this list: 0
 * ASCII, then ISO_IR 100, 101, 109, 110, 148, 144, 127, 126, 138 and 13; 11 is any other one, which
 * cannot be set. */
QUENNIC_API bool TPresentationState_setCharset(_TPresentationStateHnd* state, int32_t code);
QUENNIC_API int32_t TPresentationState_getCharset(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getCharsetString(_TPresentationStateHnd* state);

/* --- The attached image --- */

/* The image must stay until it is detached, another one attached or the state cleared or freed.
 * `frame`, from 1, counts for images of several frames. Where the state has no displayed area for
 * the image, an error is logged. */
QUENNIC_API bool TPresentationState_attachImage(_TPresentationStateHnd* state,
                                                _DcmFileFormatHnd* image, uint32_t frame);
QUENNIC_API void TPresentationState_detachImage(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getAttachedImageSOPClassUID(
    _TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getAttachedImageSOPInstanceUID(
    _TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getCurrentImageModality(_TPresentationStateHnd* state);

/* An image of one frame has no frame to select: 0. */
QUENNIC_API bool TPresentationState_getImageNumberOfFrames(_TPresentationStateHnd* state,
                                                           uint32_t* frames);
QUENNIC_API bool TPresentationState_selectImageFrameNumber(_TPresentationStateHnd* state,
                                                           uint32_t frame);
QUENNIC_API uint32_t TPresentationState_getSelectedImageFrameNumber(_TPresentationStateHnd* state);

/* --- The images that the state is for, all of one study --- */

/* These add the image's displayed area and VOI transformation, too, or remove them. The fast one
 * takes the identity from its arguments; frame 0 is the whole image. */
QUENNIC_API bool TPresentationState_addNewImageReference(_DcmFileFormatHnd* image,
                                                         _TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_fastAddImageReference(
    _DcmFileFormatHnd* image, _TPresentationStateHnd* state, const char* sop_class_uid,
    const char* study_uid, const char* series_uid, const char* sop_instance_uid, uint32_t frame);
QUENNIC_API bool TPresentationState_deleteImageReference(_DcmFileFormatHnd* image,
                                                         _TPresentationStateHnd* state);

/* These concern the reference alone. `frames` is "1\2\5", or null for all. */
QUENNIC_API bool TPresentationState_addImageReference(
    _TPresentationStateHnd* state, const char* study_uid, const char* series_uid,
    const char* sop_class_uid, const char* sop_instance_uid, const char* frames,
    const char* ae_title, const char* file_set_id, const char* file_set_uid);
QUENNIC_API bool TPresentationState_addImageReferenceAttached(_TPresentationStateHnd* state,
                                                              const char* ae_title,
                                                              const char* file_set_id,
                                                              const char* file_set_uid);
QUENNIC_API bool TPresentationState_removeImageReference(_TPresentationStateHnd* state,
                                                         const char* study_uid,
                                                         const char* series_uid,
                                                         const char* sop_instance_uid);
QUENNIC_API bool TPresentationState_removeImageReferenceAttached(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_IsImageReferenced(_TPresentationStateHnd* state,
                                                      const char* series_uid,
                                                      const char* sop_instance_uid);
QUENNIC_API uint32_t TPresentationState_numberOfImageReferences(_TPresentationStateHnd* state);

/* `frames` stays until the next call of this function. */
QUENNIC_API bool TPresentationState_getImageReference(
    _TPresentationStateHnd* state, uint32_t index, const char** study_uid, const char** series_uid,
    const char** sop_class_uid, const char** sop_instance_uid, const char** frames,
    const char** ae_title, const char** file_set_id, const char** file_set_uid);
QUENNIC_API bool TPresentationState_getImageReferenceFramesLength(_TPresentationStateHnd* state,
                                                                  uint32_t index, uint32_t* length);

/* --- Shutters: 0 rectangular, 1 circular, 2 polygonal, 3 an overlay --- */

QUENNIC_API bool TPresentationState_haveShutter(_TPresentationStateHnd* state, int32_t shutter);
QUENNIC_API void TPresentationState_removeShutter(_TPresentationStateHnd* state, int32_t shutter);
QUENNIC_API int32_t TPresentationState_getRectShutterLV(_TPresentationStateHnd* state);
QUENNIC_API int32_t TPresentationState_getRectShutterRV(_TPresentationStateHnd* state);
QUENNIC_API int32_t TPresentationState_getRectShutterUH(_TPresentationStateHnd* state);
QUENNIC_API int32_t TPresentationState_getRectShutterLH(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setRectShutter(_TPresentationStateHnd* state, int32_t left,
                                                   int32_t right, int32_t upper, int32_t lower);
QUENNIC_API int32_t TPresentationState_getCenterOfCircularShutter_x(_TPresentationStateHnd* state);
QUENNIC_API int32_t TPresentationState_getCenterOfCircularShutter_y(_TPresentationStateHnd* state);
QUENNIC_API int32_t TPresentationState_getRadiusOfCircularShutter(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setCircularShutter(_TPresentationStateHnd* state, int32_t x,
                                                       int32_t y, int32_t radius);

/* A polygon begins with its origin and is in use once a vertex returns there. */
QUENNIC_API bool TPresentationState_setPolyShutterOrigin(_TPresentationStateHnd* state, int32_t x,
                                                         int32_t y);
QUENNIC_API bool TPresentationState_addPolyShutterVertex(_TPresentationStateHnd* state, int32_t x,
                                                         int32_t y);
QUENNIC_API uint32_t
TPresentationState_getNumberOfPolyShutterVertices(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_getPolyShutterVertex(_TPresentationStateHnd* state,
                                                         uint32_t index, int32_t* x, int32_t* y);

/* What is seen in place of the hidden pixels: 0 black to 65535 white. */
QUENNIC_API uint16_t TPresentationState_getShutterPresentationValue(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setShutterPresentationValue(_TPresentationStateHnd* state,
                                                                uint16_t value);

/* --- VOI transformation: a window or a look-up table --- */

/* Without a window they give 0. */
QUENNIC_API bool TPresentationState_getCurrentWindowWidth(_TPresentationStateHnd* state,
                                                          double* width);
QUENNIC_API bool TPresentationState_getCurrentWindowCenter(_TPresentationStateHnd* state,
                                                           double* center);
QUENNIC_API bool TPresentationState_haveActiveVOIWindow(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_haveActiveVOILUT(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getCurrentVOIDescription(_TPresentationStateHnd* state);
QUENNIC_API uint32_t
TPresentationState_getCurrentVOINumberOfReferences(_TPresentationStateHnd* state);

/* `images` may name those that the window is for, each as "UID" or "UID:frame" or
 * "UID:frame:number of frames". They then share one transformation: a new one, or that of the first
 * of them. */
QUENNIC_API bool TPresentationState_setVOIWindow(_TPresentationStateHnd* state, double center,
                                                 double width, const char* description,
                                                 const char* const* images, uint32_t count,
                                                 bool new_item, int32_t applicability);

/* `data` holds a word for each entry; for up to 8 bits a word holds two. */
QUENNIC_API bool TPresentationState_setVOILUTfromLUTData(_TPresentationStateHnd* state,
                                                         uint16_t entries, uint16_t first_mapped,
                                                         uint16_t bits, const uint16_t* data);

/* Without a table all results are 0. 0 entries of a table are 65536. */
QUENNIC_API bool TPresentationState_getVOILUT(_TPresentationStateHnd* state, uint16_t* entries,
                                              uint16_t* first_mapped, uint16_t* bits,
                                              const uint16_t** data);
QUENNIC_API void TPresentationState_deactivateVOI(_TPresentationStateHnd* state,
                                                  int32_t applicability);

/* Those that the attached image offers. */
QUENNIC_API uint32_t TPresentationState_getNumberOfVOILUTsInImage(_TPresentationStateHnd* state);
QUENNIC_API uint32_t TPresentationState_getNumberOfVOIWindowsInImage(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getDescriptionOfVOILUTsInImage(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API const char* TPresentationState_getDescriptionOfVOIWindowsInImage(
    _TPresentationStateHnd* state, uint32_t index);
QUENNIC_API bool TPresentationState_setVOILUTFromImage(_TPresentationStateHnd* state,
                                                       uint32_t index, int32_t applicability);
QUENNIC_API bool TPresentationState_setVOIWindowFromImage(_TPresentationStateHnd* state,
                                                          uint32_t index, int32_t applicability);

/* --- Displayed area and orientation --- */

/* `size_mode`: 0 scale to fit, 1 true size, 2 magnify. Corners are pixels from 1 of the turned
 * image, the last ones included. Spacings are millimetres, 0 when unknown; the aspect ratio is a
 * pixel's width by its height. `fit_to_width` is a word of the caller's own. */
QUENNIC_API bool TPresentationState_getAllDisplayedAreaInfo(
    _TPresentationStateHnd* state, int32_t* size_mode, int32_t* left, int32_t* top, int32_t* right,
    int32_t* bottom, double* spacing_x, double* spacing_y, double* magnification,
    double* aspect_ratio, bool* auto_size, const char** fit_to_width);
QUENNIC_API bool TPresentationState_setDisplayedArea(_TPresentationStateHnd* state,
                                                     int32_t size_mode, int32_t left, int32_t top,
                                                     int32_t right, int32_t bottom,
                                                     double magnification, bool auto_size,
                                                     const char* fit_to_width,
                                                     int32_t applicability);

/* Spacings of 0 leave the aspect ratio alone to count. */
QUENNIC_API bool TPresentationState_setDisplayedAreaPixelSpacingAspectRatio(
    _TPresentationStateHnd* state, double spacing_x, double spacing_y, double aspect_ratio,
    int32_t applicability);
QUENNIC_API bool TPresentationState_setDisplayedAreaPresentationPixelSpacing(
    _TPresentationStateHnd* state, double spacing_x, double spacing_y);

QUENNIC_API int32_t
TPresentationState_getDisplayedAreaPresentationSizeMode(_TPresentationStateHnd* state);
QUENNIC_API double TPresentationState_getDisplayedAreaPresentationPixelAspectRatio(
    _TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_getDisplayedArea(_TPresentationStateHnd* state, int32_t* left,
                                                     int32_t* top, int32_t* right, int32_t* bottom);
QUENNIC_API bool TPresentationState_getDisplayedAreaPresentationPixelSpacing(
    _TPresentationStateHnd* state, double* x, double* y);
QUENNIC_API bool TPresentationState_getDisplayedAreaPresentationPixelMagnificationRatio(
    _TPresentationStateHnd* state, double* ratio);
QUENNIC_API bool TPresentationState_canUseDisplayedAreaTrueSize(_TPresentationStateHnd* state);

/* Rotation: clockwise quarter turns, 0 to 3, or any other angle in degrees, which counts unless it
 * is 0. The flip from left to right comes after it. */
QUENNIC_API int32_t TPresentationState_getRotation(_TPresentationStateHnd* state,
                                                   uint16_t* arbitrary_angle);
QUENNIC_API bool TPresentationState_setRotation(_TPresentationStateHnd* state,
                                                int32_t quarter_turns, uint16_t arbitrary_angle,
                                                int32_t applicability);
QUENNIC_API bool TPresentationState_getFlip(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setFlip(_TPresentationStateHnd* state, bool flip,
                                            int32_t applicability);

/* --- Presentation LUT: 0 identity, 1 inverse, 2 a table, 3 linear optical density --- */

QUENNIC_API int32_t TPresentationState_getPresentationLUT(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_setCurrentPresentationLUT(_TPresentationStateHnd* state,
                                                              int32_t type);
QUENNIC_API bool TPresentationState_setDefaultPresentationLUTShape(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_havePresentationLookupTable(_TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getPresentationLUTExplanation(
    _TPresentationStateHnd* state);
QUENNIC_API const char* TPresentationState_getCurrentPresentationLUTExplanation(
    _TPresentationStateHnd* state);

/* As TPresentationState_getVOILUT. */
QUENNIC_API bool TPresentationState_getPresentationLookupTable(_TPresentationStateHnd* state,
                                                               uint16_t* entries,
                                                               uint16_t* first_mapped,
                                                               uint16_t* bits,
                                                               const uint16_t** data);

/* A new table is inverted where it would turn a bright image into a dark one. The first form reads
 * the attributes of a presentation LUT. */
QUENNIC_API bool TPresentationState_setPresentationLookupTable(_TPresentationStateHnd* state,
                                                               DcmItem* item);
QUENNIC_API bool TPresentationState_setPresentationLookupTable_1(
    _TPresentationStateHnd* state, uint16_t entries, uint16_t first_mapped, uint16_t bits,
    const uint16_t* data, const char* explanation);
QUENNIC_API bool TPresentationState_invertImage(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_isInverse(_TPresentationStateHnd* state);

/* --- Filters --- */

QUENNIC_API uint32_t TPresentationState_getNumberOfFilterObjects(_TPresentationStateHnd* state);
QUENNIC_API PSFilterObject* TPresentationState_getFilterObject(_TPresentationStateHnd* state,
                                                               uint32_t index);
QUENNIC_API PSFilterObject* TPresentationState_addFilterObject(_TPresentationStateHnd* state);
QUENNIC_API bool TPresentationState_removeFilterObject(_TPresentationStateHnd* state,
                                                       uint32_t index);

#ifdef __cplusplus
}
#endif

#endif
