#include "imaging/pixel_analyser.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

namespace station {
namespace {

template <class Sample>
void Count(const ConstImageView& pixels, std::vector<std::int64_t>& counts, std::int32_t lowest) {
  // Four tables, since equal neighbours would wait for each other's count.
  const std::size_t values = std::size_t(1) << (sizeof(Sample) * 8);
  using Bits = std::make_unsigned_t<Sample>;
  std::vector<std::uint32_t> tables(4 * values);
  for (int y = 0; y < pixels.height; ++y) {
    const Sample* row = pixels.Row<Sample>(y);
    for (int x = 0; x < pixels.width; ++x) {
      ++tables[(x & 3) * values + static_cast<Bits>(row[x * pixels.channels])];
    }
  }
  for (std::size_t bits = 0; bits < values; ++bits) {
    const std::int64_t bin = std::int64_t(static_cast<Sample>(bits)) - lowest;
    if (bin < 0 || bin >= std::int64_t(counts.size())) continue;
    for (int table = 0; table < 4; ++table) counts[bin] += tables[table * values + bits];
  }
}

// A bin before a gap often holds what belongs into the gap.
void FillGaps(std::vector<std::int64_t>& counts, int min, int max) {
  const double total = std::accumulate(counts.begin() + min, counts.begin() + max + 1, 0.0);
  const std::int64_t unusual = std::llrint(2 * total / (max - min));
  for (int bin = min + 1; bin < max; ++bin) {
    if (counts[bin] > 0) continue;
    const int before = bin - 1;
    int last = bin;
    while (last + 1 < max && counts[last + 1] == 0) ++last;
    if (before > min && counts[before] - counts[before - 1] > unusual && last + 15 < max) {
      const auto behind = counts.begin() + last + 15;
      const auto end = counts.begin() + std::min(last + 30, max) + 1;
      if (counts[before] > std::accumulate(behind, end, std::int64_t())) {
        counts[before] = counts[before - 1];
      }
    }
    std::fill(counts.begin() + before, counts.begin() + last + 1,
              counts[before] / (last - before + 1));
    bin = last + 1;
  }
}

}  // namespace

Histogram::Histogram(const ImageFrame& frame) : Counts(std::size_t(2) << frame.HighBit) {
  assert(frame.IsComplete());
  const ConstImageView pixels = frame.View();
  if (frame.BitsAllocated == 8) {
    frame.IsSigned ? Count<std::int8_t>(pixels, Counts, frame.MinStored())
                   : Count<std::uint8_t>(pixels, Counts, 0);
  } else {
    frame.IsSigned ? Count<std::int16_t>(pixels, Counts, frame.MinStored())
                   : Count<std::uint16_t>(pixels, Counts, 0);
  }
  if (frame.Padding) {
    const auto bin = [&](std::int32_t value) {
      return std::clamp<std::int64_t>(std::int64_t(value) - frame.MinStored(), 0, Counts.size());
    };
    std::fill(Counts.begin() + bin(frame.Padding->first),
              Counts.begin() + bin(frame.Padding->second + 1), 0);
  }
  const auto occurs = [](std::int64_t count) { return count > 0; };
  MinBin = std::ranges::find_if(Counts, occurs) - Counts.begin();
  MaxBin = Counts.rend() - std::find_if(Counts.rbegin(), Counts.rend(), occurs) - 1;
}

std::vector<std::int64_t> SmoothDistribution(const Histogram& histogram) {
  std::vector<std::int64_t> counts = histogram.Counts;
  const int min = histogram.MinBin, max = histogram.MaxBin;
  if (max <= min) return counts;
  FillGaps(counts, min, max);

  constexpr int kTaps = 15;
  if (max - min + 1 < kTaps) return counts;
  std::vector<std::int64_t> smooth(counts.size());
  std::vector<std::int64_t> window(counts.begin() + min, counts.begin() + min + kTaps);
  std::ranges::sort(window);
  std::fill_n(smooth.begin() + min, kTaps / 2 + 1, window[kTaps / 2]);
  for (int bin = min + kTaps / 2 + 1; bin <= max - kTaps / 2; ++bin) {
    window.erase(std::ranges::lower_bound(window, counts[bin - kTaps / 2 - 1]));
    const std::int64_t next = counts[bin + kTaps / 2];
    window.insert(std::ranges::lower_bound(window, next), next);
    smooth[bin] = window[kTaps / 2];
  }
  std::fill(smooth.begin() + max - kTaps / 2 + 1, smooth.begin() + max + 1, window[kTaps / 2]);
  return smooth;
}

std::vector<std::int64_t> Cumulate(const std::vector<std::int64_t>& counts, int min_bin,
                                   int max_bin) {
  assert(min_bin >= 0 && min_bin <= max_bin && max_bin < std::ssize(counts));
  std::vector<std::int64_t> sums(counts.size());
  std::partial_sum(counts.begin() + min_bin, counts.begin() + max_bin + 1, sums.begin() + min_bin);
  return sums;
}

}  // namespace station
