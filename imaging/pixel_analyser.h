#pragma once

#include <cstdint>
#include <vector>

#include "imaging/image_frame.h"

namespace station {

// How often each stored value occurs in a frame, without its padding. Bin 0 is the lowest value
// that the stored bits can hold; of colors the first sample counts.
struct Histogram {
  explicit Histogram(const ImageFrame& frame);

  bool IsEmpty() const { return MaxBin < MinBin; }

  std::vector<std::int64_t> Counts;
  int MinBin = 0;  // lowest and highest that occur
  int MaxBin = -1;
};

// The counts between the lowest and highest bin without gaps and lone spikes: neighbours of an
// empty bin share their pixels, then each bin takes the median of the 15 around it.
std::vector<std::int64_t> SmoothDistribution(const Histogram& histogram);

// How many pixels lie in a bin or below it.
std::vector<std::int64_t> Cumulate(const std::vector<std::int64_t>& counts, int min_bin,
                                   int max_bin);

}  // namespace station
