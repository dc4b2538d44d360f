#pragma once

#include <optional>

#include "imaging/auto_window.h"
#include "imaging/image_frame.h"
#include "platform/vcl_types.h"

namespace station {

// Brings a window into what the image can show. A clamped window begins at 0, whatever its center.
WindowLevel ValidateWindowWidthAndCenter(const WindowLimits& limits, WindowLevel window,
                                         bool clamped);

// How far a window changes with the mouse, for a setting of 1 and one pixel of movement. Without a
// known range of values that of the stored bits counts. The window itself counts where it is wider:
// many slices of a PET series have little of what it shows.
double CalcSensitivityFactor(const ImageFrame& frame, const std::optional<ValueRange>& range,
                             double window_width, bool clamped);
// The same for a reconstructed view.
double CalcMPRSensitivityFactor(int bits, double rescale_slope);

// Where the mouse goes for more brightness and for more contrast: up is (0, -1). Two directions
// that don't stand on each other count as up and left.
struct WindowDirections {
  TPoint BrightnessMore{0, -1};
  TPoint ContrastMore{-1, 0};
};

// The window after a movement of the mouse in pixels.
WindowLevel CalcWindowLevel(const WindowLimits& limits, const WindowLevel& window, TPoint move,
                            const WindowDirections& directions, double sensitivity, bool clamped);

}  // namespace station
