#include "imaging/sharpness_palette.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "imaging/modality_map.h"
#include "imaging/pixel_analyser.h"
#include "imaging/stored_grays.h"

namespace station {
namespace {

// The first and the last one in the window, whether they occur or not.
std::pair<int, int> BinsInWindow(const ImageFrame& frame, const Presentation& presentation) {
  const ModalityMap modality(frame);
  const auto bin = [&](double value) {
    return static_cast<int>(std::clamp<double>(std::rint(modality.Stored(value)), frame.MinStored(),
                                               frame.MaxStored())) -
           frame.MinStored();
  };
  const double unit = modality.Step();
  const double width = presentation.WindowWidth / unit;
  const double low = presentation.ClampedWindow ? 0
                                                : std::rint(presentation.WindowCenter / unit) -
                                                      std::floor((width - 1) / 2);
  return std::minmax({bin(low * unit), bin((low + std::rint(width) - 1) * unit)});
}

// Where grays go in the window: towards the bins that have the pixels.
class Spread {
 public:
  Spread(const ImageFrame& frame, const Presentation& presentation)
      : degree_(std::clamp(presentation.SharpnessDegree, 0.0, 1.0)),
        is_negative_(IsNegative(frame, presentation)) {
    if (degree_ == 0 || frame.SamplesPerPixel != 1 || frame.HighBit == 0) return;
    Histogram histogram(frame);
    if (histogram.IsEmpty()) return;

    // Bins count from the darkest one that occurs.
    min_ = histogram.MinBin;
    max_ = histogram.MaxBin;
    window_ = BinsInWindow(frame, presentation);
    first_ = std::clamp(window_.first, min_, max_);
    last_ = std::clamp(window_.second, min_, max_);
    if (is_negative_) {
      std::reverse(histogram.Counts.begin() + min_, histogram.Counts.begin() + max_ + 1);
      first_ = std::exchange(last_, min_ + max_ - first_);
      first_ = min_ + max_ - first_;
    }
    sums_ = Cumulate(histogram.Counts, min_, max_);
    pixels_ = sums_[last_] - sums_[first_];
  }

  // Without pixels there is nothing to spread.
  bool IsEmpty() const { return pixels_ <= 0; }

  // 0 for the darkest bin in the window, 1 for the brightest; beyond those for bins outside it.
  double operator()(int bin) const {
    bin = std::clamp(bin, min_, max_);
    if (is_negative_) bin = min_ + max_ - bin;
    if (bin < first_) return -1;
    if (bin > last_) return 2;
    const double equalized = (sums_[bin] - sums_[first_]) / pixels_;
    const double straight = double(bin - first_) / (last_ - first_);
    return equalized * degree_ + straight * (1 - degree_);
  }

  // The bins that are black and white in the window, as the image counts them.
  std::pair<int, int> Ends() const {
    return is_negative_ ? std::pair(window_.second, window_.first) : window_;
  }

 private:
  double degree_;
  bool is_negative_;
  std::pair<int, int> window_;
  int min_ = 0, max_ = 0, first_ = 0, last_ = 0;
  std::vector<std::int64_t> sums_;
  double pixels_ = 0;
};

// For each stored value, at its bits, unless it is padding.
template <class Change>
void ChangeTable(const ImageFrame& frame, std::vector<std::uint16_t>& table, Change change) {
  const std::int32_t mask = static_cast<std::int32_t>(table.size()) - 1;
  const std::int32_t lowest = frame.IsSigned ? -(mask / 2) - 1 : 0;
  for (std::int32_t value = lowest; value <= lowest + mask; ++value) {
    if (frame.Padding && value >= frame.Padding->first && value <= frame.Padding->second) continue;
    change(table[value & mask], value - frame.MinStored());
  }
}

}  // namespace

std::vector<std::uint16_t> MakeSharpnessPalette(const ImageFrame& frame,
                                                const Presentation& presentation,
                                                const PaletteOptions& options) {
  std::vector<std::uint16_t> palette = MakePalette(frame, presentation, options);
  const Spread spread(frame, presentation);
  if (spread.IsEmpty()) return palette;
  const double grays = options.MaxGray - options.MinGray;
  // Filters make values that the image doesn't have, so all get a gray.
  ChangeTable(frame, palette, [&](std::uint16_t& gray, int bin) {
    gray = options.MinGray + std::lrint(std::clamp(spread(bin), 0.0, 1.0) * grays);
  });
  return palette;
}

std::vector<std::uint16_t> MakeSharpnessTable(const ImageFrame& frame,
                                              const Presentation& presentation) {
  std::vector<std::uint16_t> table(std::size_t(1) << frame.BitsAllocated);
  std::iota(table.begin(), table.end(), 0);
  const Spread spread(frame, presentation);
  if (spread.IsEmpty()) return table;
  const auto [dark, bright] = spread.Ends();
  ChangeTable(frame, table, [&](std::uint16_t& stored, int bin) {
    const double place = spread(bin);
    if (place < 0 || place > 1) return;
    stored =
        static_cast<std::uint16_t>(std::lrint(dark + place * (bright - dark)) + frame.MinStored());
  });
  return table;
}

void CutWindowToTable(const ImageFrame& frame, Presentation& presentation) {
  if (Spread(frame, presentation).IsEmpty()) return;
  const ModalityMap modality(frame);
  const auto [first, last] =
      std::minmax({modality(frame.MinStored()), modality(frame.MaxStored())});
  const double half = presentation.WindowWidth / 2;
  const double low = std::max(presentation.WindowCenter - half, first);
  const double high = std::min(presentation.WindowCenter + half, last);
  if (low >= high) return;
  presentation.WindowCenter = (low + high) / 2;
  presentation.WindowWidth = high - low;
}

}  // namespace station
