#include "imaging/pvalue_palette.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <tuple>
#include <utility>

#include "imaging/modality_map.h"

namespace station {
namespace {

// Half to even, as stored windows were chosen by it.
std::int64_t Round(double value) {
  return std::llrint(value);
}

// A clamped window begins at 0. Tables stay where they are.
double CenterOf(const Presentation& shown) {
  const bool is_clamped = shown.ClampedWindow && !shown.VOILUT.HasData();
  return is_clamped ? shown.WindowWidth / 2 : shown.WindowCenter;
}

bool UsesSigmoid(const ImageFrame& frame, const Presentation& presentation,
                 const PaletteOptions& options) {
  if (presentation.VOILUT.HasData()) return false;
  const bool is_suggested = options.AutoApplySIGMOIDForGEMammo && frame.SuggestsSigmoid &&
                            presentation.VOILUTFunction.empty();
  return presentation.VOILUTFunction == "SIGMOID" || is_suggested;
}

// From a modality value to a place in the window, 0 at its low and 1 at its high end. Straight
// windows and VOI tables may give more; the output is clamped.
class Window {
 public:
  Window(const ImageFrame& frame, const Presentation& presentation, const TLUTSequence& voi,
         const PaletteOptions& options)
      : voi_(voi), center_(CenterOf(presentation)), width_(presentation.WindowWidth) {
    if (voi.HasData()) {
      const auto [low, high] = std::minmax(voi.Entries().front(), voi.Entries().back());
      low_ = low;
      range_ = high - low;
      return;
    }
    is_sigmoid_ = UsesSigmoid(frame, presentation, options);
    low_ = center_ - width_ / 2;
    range_ = width_;
  }

  bool IsSigmoid() const { return is_sigmoid_; }
  bool IsStraight() const { return !is_sigmoid_ && !voi_.HasData(); }
  double Low() const { return low_; }
  double Range() const { return range_; }

  // Distance from the low end, in the units of Range.
  double Above(double value) const {
    if (is_sigmoid_) return range_ / (1 + std::exp(-4 * (value - center_) / width_));
    if (!voi_.HasData()) return value - low_;
    // The table lies over the window; without one it takes the values themselves.
    const double index = width_ == 0
                             ? value
                             : (value - (center_ - width_ / 2)) * (voi_.LUTEntries() - 1) / width_ +
                                   voi_.LUTMinPixel;
    return voi_.At(Round(index)) - low_;
  }

 private:
  const TLUTSequence& voi_;
  double center_;
  double width_;
  double low_ = 0;
  double range_ = 0;
  bool is_sigmoid_ = false;
};

}  // namespace

TLUTSequence FixVOILUT(const TLUTSequence& lut) {
  if (!lut.HasData()) return lut;
  const auto& entries = lut.Entries();
  // The last of several equal extremes.
  auto extreme = std::max_element(entries.rbegin(), entries.rend());
  if (*extreme <= entries.front()) extreme = std::min_element(entries.rbegin(), entries.rend());
  if (*extreme == entries.back()) return lut;
  return {lut.LUTMinPixel, lut.LUTBits, {entries.begin(), extreme.base()}};
}

void ValidateVOILUT(const ImageFrame& frame, Presentation& presentation,
                    const PaletteOptions& options) {
  double& center = presentation.WindowCenter;
  double& width = presentation.WindowWidth;
  const WindowLimits limits = GetWindowLimits(frame);
  const bool is_valid = width > 0 && std::isfinite(width) && std::isfinite(center) &&
                        center <= limits.MaxCenter &&
                        (!options.ValidateWindowLevel || center >= limits.MinCenter);
  if (is_valid) {
    width = std::clamp(width, limits.MinWidth, limits.MaxWidth);
    return;
  }
  if (frame.SamplesPerPixel == 1) {
    const ValueRange range = GetMinMaxPValue(frame);
    width = range.Max - range.Min;
    center = range.Min + width / 2;
    if (width <= limits.MaxWidth) return;
  }
  width = limits.MaxWidth;
  center = (limits.MinCenter + limits.MaxCenter) / 2;
}

ValueRange ShownRange(const ImageFrame& frame, const Presentation& presentation,
                      const PaletteOptions& options) {
  const double width = presentation.WindowWidth;
  const double center = CenterOf(presentation);
  // A sigmoid comes within one gray of black and white only so far outside.
  const double reach = UsesSigmoid(frame, presentation, options) ? 1.5 * width : width / 2;
  return {center - reach, center + reach};
}

std::vector<std::uint16_t> MakePalette(const ImageFrame& frame, const Presentation& presentation,
                                       const PaletteOptions& options) {
  assert(frame.HighBit >= 0 && frame.HighBit < frame.BitsAllocated);
  assert(options.MinGray <= options.MaxGray);
  const double low_gray = options.MinGray, high_gray = options.MaxGray;
  double first = presentation.Inverse ? high_gray : low_gray;
  double last = presentation.Inverse ? low_gray : high_gray;
  std::vector<std::uint16_t> palette(std::size_t(1) << frame.BitsAllocated);
  if (frame.HighBit == 0) {
    std::ranges::fill(palette, static_cast<std::uint16_t>(last));
    palette[0] = static_cast<std::uint16_t>(first);
    return palette;
  }

  const TLUTSequence& presentation_lut =
      presentation.PresentationLUT.HasData() ? presentation.PresentationLUT : frame.PresentationLUT;
  double entry_scale = 0, entry_offset = 0;
  if (presentation_lut.HasData()) {
    const auto& entries = presentation_lut.Entries();
    if (entries.back() < entries.front()) std::swap(first, last);
    const double spread = entries.back() - entries.front();
    entry_scale = spread ? (last - first) / spread : 0;
    entry_offset = first - entries.front() * entry_scale;
  }

  const TLUTSequence voi =
      options.FixNonLinearVOILUT ? FixVOILUT(presentation.VOILUT) : presentation.VOILUT;
  const Window window(frame, presentation, voi, options);
  const double range = window.Range();
  const double step = range / (std::abs(last - first) + 1) * (first > last ? -1 : 1);

  const auto gray = [&](double modality_value) -> double {
    if (range == 0) return first;
    const double above = window.Above(modality_value);
    if (presentation_lut.HasData()) {
      const std::int64_t last_index = presentation_lut.LUTEntries() - 1;
      const std::int64_t index = Round(above * last_index / range);
      if (index <= 0) return first;
      if (index >= last_index) return last;
      return Round(presentation_lut.Entries()[index] * entry_scale + entry_offset);
    }
    if (window.IsSigmoid()) return Round((last - first) * above / range + first);
    return first + Round(above / step);
  };

  const ModalityMap modality(frame);
  const std::uint32_t mask = palette.size() - 1;
  std::int32_t from = frame.MinStored(), to = frame.MaxStored();
  if (window.IsStraight() && modality.IsStraight()) {
    // Beyond the window all is black, or white.
    const auto [low, high] =
        std::minmax({modality.Stored(window.Low()), modality.Stored(window.Low() + range)});
    from = static_cast<std::int32_t>(std::clamp<double>(std::floor(low) - 1, from, to));
    to = static_cast<std::int32_t>(std::clamp<double>(std::ceil(high) + 1, from, to));
  }
  for (std::int32_t value = from; value <= to; ++value) {
    palette[value & mask] =
        static_cast<std::uint16_t>(std::clamp(gray(modality(value)), low_gray, high_gray));
  }

  // Bits above the stored ones say that a value lies beyond its range.
  const std::int32_t half = 1 << (frame.BitsAllocated - 1);
  const std::int32_t lowest = frame.IsSigned ? -half : 0;
  const std::int32_t highest = frame.IsSigned ? half - 1 : static_cast<std::int32_t>(mask);
  for (std::int32_t value = lowest; value < from; ++value) {
    palette[value & mask] = palette[from & mask];
  }
  for (std::int32_t value = to + 1; value <= highest; ++value) {
    palette[value & mask] = palette[to & mask];
  }

  if (frame.Padding && !options.DisablePixelPadding) {
    for (std::int32_t value = frame.Padding->first; value <= frame.Padding->second; ++value) {
      palette[value & mask] = options.MinGray;
    }
  }
  return palette;
}

}  // namespace station
