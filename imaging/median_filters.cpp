/*
 * Gray images are filtered through a 3 by 3 window, with the variance of the whole source as the
 * noise level that windows are measured against. ApplyAdaptiveMedian picks the sample type, Filter
 * walks the inner rows in parallel, and AdaptiveMedian decides each inner pixel. Source and target
 * must not overlap, since a row is still read as a neighbor after its result is written.
 */
#include "imaging/median_filters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <random>

#include "platform/image_ops.h"
#include "platform/parallel.h"

namespace station {
namespace {

constexpr int kSize = 3;
using Window = std::array<int, kSize * kSize>;

template <class Sample>
double Variance(const ConstImageView& image) {
  double sum = 0, squares = 0;
  for (int y = 0; y < image.height; ++y) {
    const Sample* row = image.Row<Sample>(y);
    for (int x = 0; x < image.width; ++x) {
      sum += row[x];
      squares += double(row[x]) * row[x];
    }
  }
  const double count = double(image.width) * image.height, mean = sum / count;
  // Rounding can bring the difference slightly below zero for an even image.
  return std::abs(squares / count - mean * mean);
}

double Variance(const Window& window) {
  const double mean = std::accumulate(window.begin(), window.end(), 0) / double(window.size());
  double squares = 0;
  for (const int value : window) squares += (value - mean) * (value - mean);
  return squares / window.size();
}

// The more the window varies, the more often its middle counts among the nine values that the
// median is taken of. The others are drawn from the neighbors that differ.
int AdaptiveMedian(const Window& window, double noise, std::minstd_rand& random) {
  const int middle = window[window.size() / 2];
  const double variance = Variance(window);
  // An even window would divide by zero below and leave no others to draw from.
  if (variance == 0) return middle;
  const double detail = std::max(0.0, (variance - noise) / variance);
  // From 1 to 9: a variance of 4 against a noise of 3 gives a detail of 0.25 and a weight of 3.
  const int weight = static_cast<int>(std::lrint(8 * detail + 1));
  // Five equal values among nine are the median anyway.
  if (weight > std::ssize(window) / 2) return middle;

  Window others, drawn;
  const auto end = std::ranges::remove_copy(window, others.begin(), middle).out;
  const auto count = static_cast<unsigned>(end - others.begin());
  // At least five of the nine would be this value, so it is the median.
  if (count == 1) return others[0];
  std::fill_n(drawn.begin(), weight, middle);
  std::generate(drawn.begin() + weight, drawn.end(), [&] { return others[random() % count]; });
  std::ranges::nth_element(drawn, drawn.begin() + drawn.size() / 2);
  return drawn[drawn.size() / 2];
}

template <class Sample>
void Filter(const ConstImageView& source, const ImageView& target) {
  const double noise = Variance<Sample>(source);
  // The outer rows are left out: with a height of 5, y runs from 1 to 3.
  ParallelRows(source.height - 2, source.width * kSize * kSize, [&](int first, int last) {
    for (int y = first + 1; y <= last; ++y) {
      // Seeded by row, the draws don't depend on how threads share the rows.
      std::minstd_rand random(y);  // the same picture each time
      Sample* const to = target.Row<Sample>(y);
      for (int x = 1; x < source.width - 1; ++x) {
        Window window;
        for (int row = 0; row < kSize; ++row) {
          std::copy_n(source.Row<Sample>(y - 1 + row) + x - 1, kSize, window.begin() + row * kSize);
        }
        to[x] = static_cast<Sample>(AdaptiveMedian(window, noise, random));
      }
    }
  });
}

}  // namespace

void ApplyAdaptiveMedian(ConstImageView source, ImageView target, bool is_signed) {
  if (source.width < kSize || source.height < kSize) return;
  if (source.channels > 1) {
    FilterRank(source, target, kSize, RankFilter::Median, is_signed);
  } else if (source.depth == 8) {
    is_signed ? Filter<std::int8_t>(source, target) : Filter<std::uint8_t>(source, target);
  } else {
    is_signed ? Filter<std::int16_t>(source, target) : Filter<std::uint16_t>(source, target);
  }
}

}  // namespace station
