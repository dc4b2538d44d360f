/*
 * Filters a small signed image and checks three things: the noise shrinks, a single bright pixel
 * survives, and the border of the target is left alone.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "imaging/median_filters.h"

namespace station {
namespace {

// Below zero, with noise and one bright spot.
TEST(AdaptiveMedian, TakesNoiseAwayAndLeavesDetails) {
  constexpr int kSize = 64, kSpot = 16 * kSize + 16;
  std::minstd_rand random;
  std::vector<std::int16_t> pixels;
  for (int i = 0; i < kSize * kSize; ++i) {
    // Noise from -110 to -90, around a mean of -100.
    pixels.push_back(int(random() % 21) - 110);
  }
  pixels[kSpot] = 3000;
  // The 7 marks samples that the filter hasn't written.
  std::vector<std::int16_t> filtered(pixels.size(), 7);
  const auto view = [](std::vector<std::int16_t>& samples) {
    return ImageView{reinterpret_cast<std::byte*>(samples.data()), kSize, kSize, 1, 16, kSize * 2};
  };
  ApplyAdaptiveMedian(view(pixels), view(filtered), /*is_signed=*/true);

  const auto noise = [&](const std::vector<std::int16_t>& samples) {
    double sum = 0;
    // Starts below the spot in row 16, which would outweigh the noise, and leaves out the border.
    for (int y = 24; y < kSize - 1; ++y) {
      for (int x = 1; x < kSize - 1; ++x) {
        sum += std::abs(samples[y * kSize + x] + 100);
      }
    }
    return sum;
  };
  EXPECT_LT(noise(filtered), 0.75 * noise(pixels));
  EXPECT_EQ(filtered[kSpot], 3000);
  EXPECT_EQ(filtered[kSize], 7) << "the border of the target";
}

}  // namespace
}  // namespace station
