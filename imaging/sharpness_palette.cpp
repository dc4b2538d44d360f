#include "imaging/sharpness_palette.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "imaging/modality_map.h"
#include "imaging/pixel_analyser.h"

namespace station {
namespace {

bool Falls(const TLUTSequence& table) {
  return table.HasData() && table.Entries().back() < table.Entries().front();
}

// Whether high stored values are dark.
bool IsNegative(const ImageFrame& frame, const Presentation& presentation) {
  const ModalityMap modality(frame);
  const TLUTSequence& presentation_lut =
      presentation.PresentationLUT.HasData() ? presentation.PresentationLUT : frame.PresentationLUT;
  return (modality(frame.MinStored()) > modality(frame.MaxStored())) ^ presentation.Inverse ^
         Falls(presentation.VOILUT) ^ Falls(presentation_lut);
}

struct Bins {
  int First = 0;
  int Last = 0;
};

// Those in the window, of the ones that occur.
Bins BinsInWindow(const ImageFrame& frame, const Presentation& presentation,
                  const Histogram& histogram) {
  const ModalityMap modality(frame);
  const auto bin = [&](double value) {
    return static_cast<int>(std::clamp<double>(
        std::rint(modality.Stored(value)) - frame.MinStored(), histogram.MinBin, histogram.MaxBin));
  };
  const double width = presentation.WindowWidth;
  const double low = presentation.ClampedWindow
                         ? 0
                         : std::rint(presentation.WindowCenter) - std::floor((width - 1) / 2);
  const auto [first, last] = std::minmax({bin(low), bin(low + std::rint(width) - 1)});
  return {first, last};
}

}  // namespace

std::vector<std::uint16_t> MakeSharpnessPalette(const ImageFrame& frame,
                                                const Presentation& presentation,
                                                const PaletteOptions& options) {
  std::vector<std::uint16_t> palette = MakePalette(frame, presentation, options);
  const double degree = std::clamp(presentation.SharpnessDegree, 0.0, 1.0);
  if (degree == 0 || frame.SamplesPerPixel != 1 || frame.HighBit == 0) return palette;
  Histogram histogram(frame);
  if (histogram.IsEmpty()) return palette;

  // Bins count from the darkest one that occurs.
  const int min = histogram.MinBin, max = histogram.MaxBin;
  auto [first, last] = BinsInWindow(frame, presentation, histogram);
  const bool is_negative = IsNegative(frame, presentation);
  if (is_negative) {
    std::reverse(histogram.Counts.begin() + min, histogram.Counts.begin() + max + 1);
    first = std::exchange(last, min + max - first);
    first = min + max - first;
  }
  const std::vector<std::int64_t> sums = Cumulate(histogram.Counts, min, max);
  const double pixels = sums[last] - sums[first];
  if (pixels <= 0) return palette;

  const double grays = options.MaxGray - options.MinGray;
  const auto gray = [&](int bin) -> std::uint16_t {
    if (bin < first) return options.MinGray;
    if (bin > last) return options.MaxGray;
    const double equalized = (sums[bin] - sums[first]) / pixels;
    const double straight = double(bin - first) / (last - first);
    return options.MinGray + std::lrint((equalized * degree + straight * (1 - degree)) * grays);
  };

  // Filters make values that the image doesn't have, so all get a gray. Padding keeps its own.
  const std::int32_t mask = static_cast<std::int32_t>(palette.size()) - 1;
  const std::int32_t lowest = frame.IsSigned ? -(mask / 2) - 1 : 0;
  for (std::int32_t value = lowest; value <= lowest + mask; ++value) {
    if (frame.Padding && value >= frame.Padding->first && value <= frame.Padding->second) continue;
    const int bin = std::clamp(value - frame.MinStored(), min, max);
    palette[value & mask] = gray(is_negative ? min + max - bin : bin);
  }
  return palette;
}

}  // namespace station
