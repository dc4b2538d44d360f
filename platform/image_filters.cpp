/*
 * Computes pixels from square windows of the source, by rank or by a weighted sum. Both filters
 * check the formats, pick the sample type through WithSample and let ParallelRows hand out rows,
 * counted by the window's top row in the source; the results go further in. Each call of the row
 * function has counts or sums of its own, but the source is read by all of them, so the target
 * must not share its memory.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <type_traits>
#include <vector>

#include "platform/image_ops.h"
#include "platform/parallel.h"

namespace station {
namespace {

void Require(bool holds, const char* what) {
  if (!holds) throw std::invalid_argument(what);
}

template <class Body>
void WithSample(int depth, bool is_signed, Body&& body) {
  if (depth == 8) return is_signed ? body(std::int8_t()) : body(std::uint8_t());
  return is_signed ? body(std::int16_t()) : body(std::uint16_t());
}

// The samples in a window that moves, counted by their value: what one step brings and takes is
// little beside the whole window. Blocks of values have counts of their own, to be passed at once.
template <class Sample>
class CountedWindow {
 public:
  // Takes 1 for a sample that enters and -1 for one that leaves. Both tables change together,
  // since At needs block sums that match the counts.
  void Change(Sample sample, int by) {
    const int place = sample - std::numeric_limits<Sample>::min();
    counts_[place] += by;
    blocks_[place / kBlock] += by;
  }

  // The sample that has this many others before it when all are in order.
  Sample At(int rank) const {
    // The rank must be below the number of samples held, or the loops run off the counts. With 3
    // samples in block 0 and 2 in block 1, rank 4 becomes rank 1 within block 1.
    int place = 0;
    for (const int* block = blocks_.data(); rank >= *block; ++block, place += kBlock) {
      rank -= *block;
    }
    for (; rank >= counts_[place]; ++place) rank -= counts_[place];
    return static_cast<Sample>(place + std::numeric_limits<Sample>::min());
  }

 private:
  // Square root of the number of values: 16 for bytes, 256 for 16 bits, so that both loops in At
  // stay short.
  static constexpr int kBlock = 1 << (4 * sizeof(Sample));
  std::vector<int> counts_ = std::vector<int>(kBlock * kBlock);
  std::vector<int> blocks_ = std::vector<int>(kBlock);
};

template <class Sample>
Sample Median(Sample a, Sample b, Sample c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// One row through the smallest window, which is the usual one. The columns are put in order first,
// each for the three windows that it is in.
template <class Sample>
void FilterRowBy3(const ConstImageView& source, int top, RankFilter rank, int count,
                  Sample* __restrict to) {
  const int step = source.channels, samples = source.width * step;
  const Sample *above = source.Row<Sample>(top), *row = source.Row<Sample>(top + 1),
               *below = source.Row<Sample>(top + 2);
  std::vector<Sample> lows(samples), middles(samples), highs(samples);
  for (int i = 0; i < samples; ++i) {
    lows[i] = std::min({above[i], row[i], below[i]});
    middles[i] = Median(above[i], row[i], below[i]);
    highs[i] = std::max({above[i], row[i], below[i]});
  }
  const Sample *low = lows.data(), *middle = middles.data(), *high = highs.data();
  const auto put = [=](auto value_of) {
    for (int i = 0; i < count; ++i) to[i] = value_of(i, i + step, i + 2 * step);
  };
  switch (rank) {
    case RankFilter::Minimum:
      return put([=](int a, int b, int c) { return std::min({low[a], low[b], low[c]}); });
    case RankFilter::Maximum:
      return put([=](int a, int b, int c) { return std::max({high[a], high[b], high[c]}); });
    case RankFilter::Median:
      // Columns (1,2,3), (4,5,6) and (7,8,9) give 7 as the greatest low, 5 as the median of the
      // middles and 3 as the least high; their median 5 is that of all nine.
      return put([=](int a, int b, int c) {
        return Median(std::max({low[a], low[b], low[c]}), Median(middle[a], middle[b], middle[c]),
                      std::min({high[a], high[b], high[c]}));
      });
  }
}

}  // namespace

void FilterRank(ConstImageView source, ImageView target, int size, RankFilter rank,
                bool is_signed) {
  Require(source.channels == target.channels && source.depth == target.depth,
          "Images of different formats");
  if (size < 1 || source.width < size || source.height < size) return;
  // An even window reaches further right and down: size 4 has 1 pixel before and 2 after.
  const int before = (size - 1) / 2, after = size - 1 - before;
  const int columns = std::min(source.width - after, target.width) - before;
  const int rows = std::min(source.height - after, target.height) - before;
  // Place in sorted order, from 0: the median of 9 samples is number 4, that of 16 the upper
  // middle one, number 8.
  const int place = rank == RankFilter::Minimum  ? 0
                    : rank == RankFilter::Median ? size * size / 2
                                                 : size * size - 1;
  WithSample(source.depth, is_signed, [&]<class Sample>(Sample) {
    ParallelRows(rows, source.width * source.channels, [&](int first, int last) {
      if (size == 3) {
        for (int y = first; y < last; ++y) {
          FilterRowBy3(source, y, rank, columns * source.channels,
                       target.Row<Sample>(y + 1) + source.channels);
        }
        return;
      }
      CountedWindow<Sample> window;
      for (int y = first; y < last; ++y) {
        for (int c = 0; c < source.channels; ++c) {
          const auto change = [&](int column, int by) {
            for (int j = y; j < y + size; ++j) {
              window.Change(source.Row<Sample>(j)[column * source.channels + c], by);
            }
          };
          // Puts in all but the last column of the first window. The loop adds the missing one
          // before it asks, so At sees size * size samples.
          for (int x = 0; x < size - 1; ++x) change(x, 1);
          for (int x = 0; x < columns; ++x) {
            change(x + size - 1, 1);
            target.Row<Sample>(y + before)[(x + before) * source.channels + c] = window.At(place);
            change(x, -1);
          }
          // Takes out the columns still held, which empties the counts for the next channel
          // without clearing up to 65536 of them. If the loop made no step, these are the first
          // ones put in, hence the max.
          for (int x = 0; x < size - 1; ++x) change(std::max(columns, 0) + x, -1);
        }
      }
    });
  });
}

void FilterKernel(ConstImageView source, ImageView target, int size,
                  std::span<const std::int32_t> kernel, std::int32_t divisor, bool is_signed) {
  Require(source.channels == target.channels && source.depth == target.depth,
          "Images of different formats");
  Require(size > 0 && kernel.size() == std::size_t(size) * size && divisor != 0, "Faulty filter");
  const int margin = size / 2;  // also behind an even kernel, which reaches less far there
  const int columns = std::min(source.width, target.width) - 2 * margin;
  const int rows = std::min(source.height, target.height) - 2 * margin;
  // A negative count would turn into a huge vector size below.
  if (columns < 1) return;
  WithSample(source.depth, is_signed, [&]<class Sample>(Sample) {
    using Limits = std::numeric_limits<Sample>;
    const int samples = columns * source.channels;
    ParallelRows(rows, samples * size, [&](int first, int last) {
      // A 32-bit weight times a 16-bit sample can need 47 bits, which a double holds exactly.
      std::vector<double> sums(samples);
      for (int y = first; y < last; ++y) {
        std::ranges::fill(sums, 0);
        for (int j = 0; j < size; ++j) {
          for (int i = 0; i < size; ++i) {
            // The kernel is turned by 180 degrees: a convolution, not a correlation.
            const double weight = kernel[(size - 1 - j) * size + size - 1 - i];
            const Sample* from = source.Row<Sample>(y + j) + i * source.channels;
            for (int k = 0; k < samples; ++k) sums[k] += weight * from[k];
          }
        }
        Sample* to = target.Row<Sample>(y + margin) + margin * source.channels;
        for (int k = 0; k < samples; ++k) {
          // Clamping comes before the cast, which is undefined for values out of range. In the
          // default rounding mode halves go to the even number: 2.5 gives 2.
          to[k] = static_cast<Sample>(
              std::clamp<double>(std::nearbyint(sums[k] / divisor), Limits::min(), Limits::max()));
        }
      }
    });
  });
}

}  // namespace station
