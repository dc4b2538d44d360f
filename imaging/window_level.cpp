#include "imaging/window_level.h"

#include <algorithm>
#include <cmath>

namespace station {
namespace {

// Pixels of movement over which the whole range passes, at the middle setting.
constexpr double kMovement = 81;

// Change of width and center by the movement: forwards or backwards along either axis.
TPoint MapMovement(TPoint move, WindowDirections d) {
  const auto dot = d.BrightnessMore.X * d.ContrastMore.X + d.BrightnessMore.Y * d.ContrastMore.Y;
  if (dot != 0) d = {};
  const bool is_vertical = d.BrightnessMore.X == 0;
  if (!is_vertical && d.BrightnessMore.Y != 0) return move;
  const int brightness = is_vertical ? d.BrightnessMore.Y : d.BrightnessMore.X;
  const int contrast = is_vertical ? d.ContrastMore.X : d.ContrastMore.Y;
  if (brightness == 0) return move;
  const int along_contrast = is_vertical ? move.X : move.Y;
  const int along_brightness = is_vertical ? move.Y : move.X;
  return {contrast < 0 ? along_contrast : -along_contrast,
          brightness < 0 ? along_brightness : -along_brightness};
}

}  // namespace

WindowLevel ValidateWindowWidthAndCenter(const WindowLimits& limits, WindowLevel window,
                                         bool clamped) {
  const double half = limits.MinWidth / 2;
  window.Center =
      std::max(limits.MinCenter + half, std::min(limits.MaxCenter - half, window.Center));
  window.Width = std::max(limits.MinWidth, std::min(limits.MaxWidth, window.Width));
  if (clamped) window.Center = window.Width / 2;
  return window;
}

double CalcSensitivityFactor(const ImageFrame& frame, const std::optional<ValueRange>& range,
                             double window_width, bool clamped) {
  const double values = !range    ? (2 << frame.HighBit) * frame.RescaleSlope
                        : clamped ? frame.RescaleSlope + range->Max
                                  : frame.RescaleSlope + range->Max - range->Min;
  return std::max(values, window_width) / kMovement / 256;
}

double CalcMPRSensitivityFactor(int bits, double rescale_slope) {
  const double factor = rescale_slope / kMovement * std::exp2(bits - 8);
  return factor == 0 ? 1 : factor;
}

WindowLevel CalcWindowLevel(const WindowLimits& limits, const WindowLevel& window, TPoint move,
                            const WindowDirections& directions, double sensitivity, bool clamped) {
  const TPoint change = MapMovement(move, directions);
  return ValidateWindowWidthAndCenter(
      limits, {window.Width + change.X * sensitivity, window.Center + change.Y * sensitivity},
      clamped);
}

}  // namespace station
