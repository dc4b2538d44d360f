#include "imaging/image_frame.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "imaging/modality_map.h"
#include "platform/image_ops.h"

namespace station {

std::optional<std::pair<std::int32_t, std::int32_t>> FindStoredRange(const ImageFrame& frame) {
  assert(frame.IsComplete());
  std::optional<SampleRange> padding;
  if (frame.Padding) padding = {frame.Padding->first, frame.Padding->second};
  const auto found = MinMax(frame.View(), frame.IsSigned, padding);
  if (!found) return std::nullopt;
  return std::pair(found->min, std::min<std::int32_t>(found->max, frame.MaxStored()));
}

ValueRange GetMinMaxPValue(const ImageFrame& frame) {
  const bool is_known = frame.StoredRange && frame.StoredRange->first < frame.StoredRange->second;
  auto [min, max] = (is_known ? frame.StoredRange : FindStoredRange(frame))
                        .value_or(std::pair(frame.MinStored(), frame.MaxStored()));
  const ModalityMap modality(frame);
  ValueRange range{modality(min), modality(max)};
  if (range.Min > range.Max) std::swap(range.Min, range.Max);
  if (!modality.IsStraight()) {
    for (std::int32_t value = min; value <= max; ++value) {
      range.Min = std::min(range.Min, modality(value));
      range.Max = std::max(range.Max, modality(value));
    }
  }
  return range;
}

WindowLimits GetWindowLimits(const ImageFrame& frame) {
  if (frame.HighBit == 0) return {1, 1, 0, 0};
  if (frame.SamplesPerPixel > 1) return {2, 256, 0, 256};  // the widest leaves colors as they are
  WindowLimits limits;
  if (frame.ModalityLUT.HasData()) {
    limits.MinCenter = frame.ModalityLUT.LUTMinTableEntry;
    limits.MaxCenter = frame.ModalityLUT.LUTMaxTableEntry;
    limits.MinWidth = 1;
    limits.MaxWidth = limits.MaxCenter - limits.MinCenter;
  } else {
    const double range = frame.RescaleSlope * ((1 << frame.BitsAllocated) - 1);
    limits.MinWidth = std::abs(frame.RescaleSlope);
    limits.MaxWidth = std::abs(range);
    limits.MinCenter = frame.RescaleIntercept - (frame.IsSigned ? range / 2 : 0);
    limits.MaxCenter = limits.MinCenter + range;
  }
  if (frame.PossibleValues) {  // a film has one window for all of its frames
    limits.MinCenter = frame.PossibleValues->Min;
    limits.MaxCenter = frame.PossibleValues->Max;
    limits.MaxWidth = limits.MaxCenter - limits.MinCenter;
  }
  // Two stored values; doses in Gray, say, may all lie between 0 and 1.
  const double narrowest = frame.ModalityLUT.HasData() ? 2 : 2 * std::min(limits.MinWidth, 1.0);
  limits.MinWidth = std::max(limits.MinWidth, narrowest);
  limits.MaxWidth = std::max(limits.MaxWidth, narrowest);
  if (limits.MinCenter > limits.MaxCenter) std::swap(limits.MinCenter, limits.MaxCenter);
  return limits;
}

}  // namespace station
