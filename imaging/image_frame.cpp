#include "imaging/image_frame.h"

#include <cmath>

#include "platform/image_ops.h"

namespace station {

ValueRange GetMinMaxPValue(const ImageFrame& frame) {
  std::int32_t min = frame.MinStored(), max = frame.MaxStored();
  if (frame.StatedRange && frame.StatedRange->first < frame.StatedRange->second) {
    std::tie(min, max) = *frame.StatedRange;
  } else if (const auto found = MinMax(frame.View(), frame.IsSigned)) {
    min = found->min;
    max = std::min<std::int32_t>(found->max, frame.MaxStored());
  }
  const auto [low, high] = std::minmax({frame.RescaleSlope * min + frame.RescaleIntercept,
                                        frame.RescaleSlope * max + frame.RescaleIntercept});
  return {low, high};
}

WindowLimits GetWindowLimits(const ImageFrame& frame) {
  if (frame.HighBit == 0) return {1, 1, 0, 0};
  WindowLimits limits;
  if (frame.ModalityLUT.HasData()) {
    limits.MinCenter = frame.ModalityLUT.LUTMinPixel;
    limits.MaxCenter = limits.MinCenter + frame.ModalityLUT.LUTEntries() - 1;
    limits.MinWidth = 1;
    limits.MaxWidth = limits.MaxCenter - limits.MinCenter;
  } else {
    const double range = frame.RescaleSlope * ((1 << frame.BitsAllocated) - 1);
    limits.MinWidth = std::abs(frame.RescaleSlope);
    limits.MaxWidth = range;
    limits.MinCenter = frame.RescaleIntercept - (frame.IsSigned ? range / 2 : 0);
    limits.MaxCenter = limits.MinCenter + range;
  }
  limits.MinWidth = std::max(limits.MinWidth, 2.0);
  limits.MaxWidth = std::max(limits.MaxWidth, 2.0);
  if (limits.MinCenter > limits.MaxCenter) std::swap(limits.MinCenter, limits.MaxCenter);
  return limits;
}

}  // namespace station
