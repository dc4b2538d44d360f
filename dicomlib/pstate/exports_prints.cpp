// The flat functions on prints and pictures.

#include "quennic/presentation_prints.h"

#include "dicomlib/pstate/ask.h"
#include "dicomlib/pstate/presentation_state.h"

using namespace quennic;

using State = TPresentationState;

namespace {

// There is no picture.
template <class... Result>
bool none(Result*... results) {
  ((results ? void(*results = Result{}) : void()), ...);
  // Null outputs were skipped by the fold above; the others now hold zero, null or false, so a
  // caller who overlooks the result still reads no leftover value.
  return false;
}

}  // namespace

// Whatever the member returns is dropped by the comma operator, so true only says that the lambda
// ran to its end. The false in front is the fallback handed to call.
bool TPresentationState_writeHardcopyImageAttributes(_TPresentationStateHnd* state, DcmItem* item) {
  return call(
      false, [](State& s, DcmItem& i) { return s.writeHardcopyImageAttributes(i), true; }, state,
      item);
}

bool TPresentationState_writePresentationLUTforPrint(_TPresentationStateHnd* state, DcmItem* item) {
  return call(
      false, [](State& s, DcmItem& i) { return s.writePresentationLUTforPrint(i); }, state, item);
}

// Without a displayed area the answer is 1.0, the same number that call gets as its fallback, so
// the caller cannot tell these cases from a stored ratio of 1.
double TPresentationState_getPrintBitmapPixelAspectRatio(_TPresentationStateHnd* state) {
  return call(
      1.0,
      [](State& s) {
        const DVPSDisplayedArea* area = s.getDisplayedAreaSelection();
        if (!area) return 1.0;
        const double ratio = area->getPixelAspectRatio();
        // An odd number of quarter turns swaps rows and columns, which turns the ratio upside
        // down: a stored 2.0 gives 0.5 after one turn and stays 2.0 after two.
        return area->orientation().quarter_turns % 2 ? 1 / ratio : ratio;
      },
      state);
}

bool TPresentationState_setMinimumPrintBitmapWidthHeight(_TPresentationStateHnd* state,
                                                         uint32_t width, uint32_t height) {
  return ask(state, &State::setMinimumPrintBitmapWidthHeight, width, height);
}

bool TPresentationState_setMaximumPrintBitmapWidthHeight(_TPresentationStateHnd* state,
                                                         uint32_t width, uint32_t height) {
  return ask(state, &State::setMaximumPrintBitmapWidthHeight, width, height);
}

// Keeps the top bits of the 16-bit value and drops the rest without rounding: 0x8000 becomes 128
// for 8 bits and 2048 for 12, and 0xFFFF becomes 255 and 4095. Other depths give 0, which is also
// the result for a small p_value, so 0 alone does not show that the depth was refused. The state
// plays no part.
uint16_t TPresentationState_convertPValueToDDL(_TPresentationStateHnd*, uint16_t p_value,
                                               uint32_t bits) {
  return bits == 8 || bits == 12 ? static_cast<std::uint16_t>(p_value >> (16 - bits)) : 0;
}

int32_t TPresentationState_getDisplayTransform(_TPresentationStateHnd* state) {
  return ask(state, [](State& s) { return s.display_transform; });
}

// Stores the number as it comes, with no range check here, and returns what was stored.
int32_t TPresentationState_setDisplayTransform(_TPresentationStateHnd* state, int32_t value) {
  return ask(state, [&](State& s) { return s.display_transform = value; });
}

// The handle is unnamed and unused: the outputs are reset and the answer is false whatever state
// is passed, even null.
bool TPresentationState_getPixelData(_TPresentationStateHnd*, const void** pixels, uint32_t* width,
                                     uint32_t* height) {
  return none(pixels, width, height);
}

bool TPresentationState_getPixelData_1(_TPresentationStateHnd*, void*, uint32_t) {
  return false;
}

bool TPresentationState_getImageWidth(_TPresentationStateHnd*, uint32_t* width) {
  return none(width);
}

bool TPresentationState_getImageHeight(_TPresentationStateHnd*, uint32_t* height) {
  return none(height);
}

// Both doubles stay as the caller left them, since this does not go through none; they mean
// nothing after the false result.
bool TPresentationState_getImageMinMaxPixelRange(_TPresentationStateHnd*, double*, double*) {
  return false;
}

bool TPresentationState_getImageMinMaxPixelValue(_TPresentationStateHnd*, double*, double*) {
  return false;
}

bool TPresentationState_setGammaVOILUT(_TPresentationStateHnd*, double, int32_t) {
  return false;
}

uint32_t TPresentationState_getPrintBitmapSize(_TPresentationStateHnd*) {
  return 0;
}

bool TPresentationState_getPrintBitmapWidthHeight(_TPresentationStateHnd*, uint32_t* width,
                                                  uint32_t* height) {
  return none(width, height);
}

bool TPresentationState_getPrintBitmapWidth(_TPresentationStateHnd*, uint32_t* width) {
  return none(width);
}

bool TPresentationState_getPrintBitmapHeight(_TPresentationStateHnd*, uint32_t* height) {
  return none(height);
}

bool TPresentationState_getPrintBitmapRequestedImageSize(_TPresentationStateHnd*,
                                                         const char** text) {
  return none(text);
}

bool TPresentationState_getPrintBitmap(_TPresentationStateHnd*, void*, uint32_t, bool) {
  return false;
}

bool TPresentationState_createPreviewImage(_TPresentationStateHnd*, uint32_t, uint32_t, bool) {
  return false;
}

void TPresentationState_deletePreviewImage(_TPresentationStateHnd*) {}

uint32_t TPresentationState_getPreviewImageSize(_TPresentationStateHnd*) {
  return 0;
}

bool TPresentationState_getPreviewImageWidthHeight(_TPresentationStateHnd*, uint32_t* width,
                                                   uint32_t* height) {
  return none(width, height);
}

bool TPresentationState_getPreviewImageWidth(_TPresentationStateHnd*, uint32_t* width) {
  return none(width);
}

bool TPresentationState_getPreviewImageHeight(_TPresentationStateHnd*, uint32_t* height) {
  return none(height);
}

bool TPresentationState_getPreviewImageBitmap(_TPresentationStateHnd*, void*, uint32_t) {
  return false;
}

// Seven outputs are reset, so data becomes null and is_roi false. The two numbers before them and
// the one after them go unread.
bool TPresentationState_getOverlayData(_TPresentationStateHnd*, uint32_t, uint32_t,
                                       const void** data, uint32_t* width, uint32_t* height,
                                       uint32_t* left, uint32_t* top, bool* is_roi,
                                       uint16_t* foreground, uint32_t) {
  return none(data, width, height, left, top, is_roi, foreground);
}

bool TPresentationState_overlayIsSuitableAsBitmapShutter(_TPresentationStateHnd*, uint32_t) {
  return false;
}

bool TPresentationState_activateOverlayAsBitmapShutter(_TPresentationStateHnd*, uint32_t) {
  return false;
}

uint32_t TPresentationState_getNumberOfOverlaysInImage(_TPresentationStateHnd*) {
  return 0;
}

uint16_t TPresentationState_getOverlayInImageGroup(_TPresentationStateHnd*, uint32_t) {
  return 0;
}

// The answer is null, not an empty string, so callers must test the pointer before they read it.
const char* TPresentationState_getOverlayInImageLabel(_TPresentationStateHnd*, uint32_t) {
  return nullptr;
}

const char* TPresentationState_getOverlayInImageDescription(_TPresentationStateHnd*, uint32_t) {
  return nullptr;
}

bool TPresentationState_overlayInImageIsROI(_TPresentationStateHnd*, uint32_t) {
  return false;
}

// Answers -1 where the number getters above answer 0, so a test for zero does not catch it.
int32_t TPresentationState_getOverlayInImageActivationLayer(_TPresentationStateHnd*, uint32_t) {
  return -1;
}

bool TPresentationState_activateOverlayInImage(_TPresentationStateHnd*, uint32_t, uint32_t) {
  return false;
}
