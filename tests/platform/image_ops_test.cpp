/*
 * Runs the image operations on small sample buffers and compares the outcome with values worked
 * out by hand or by a plain reference calculation. View lends a vector to an operation as an image
 * without copying, so results land directly in the vectors that the tests then inspect. Larger
 * inputs come from a fixed formula, which makes a failure repeat itself.
 */
#include "platform/image_ops.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

namespace station {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// An image over the samples, in rows of `width` pixels.
template <class Sample>
ImageView View(std::vector<Sample>& samples, int width, int channels = 1) {
  // Here row counts samples while the last field, the stride, counts bytes. Eight samples of width
  // 2 with 4 channels give a row of 8 and a height of 1. The vector must not grow while its view
  // is in use.
  const int row = width * channels;
  return {reinterpret_cast<std::byte*>(samples.data()), width,
          static_cast<int>(samples.size()) / row,       channels,
          static_cast<int>(sizeof(Sample)) * 8,         std::ptrdiff_t(row * sizeof(Sample))};
}

TEST(ImageOps, RangeOfSamples) {
  std::vector<std::uint8_t> bytes = {3, 0xFE, 7, 200};
  EXPECT_EQ(MinMax(View(bytes, 4), false)->max, 0xFE);
  // As signed bytes 0xFE is -2 and 200 is -56, so the range runs from -56 to 7.
  EXPECT_EQ(MinMax(View(bytes, 4), true)->min, -56);
  EXPECT_EQ(MinMax(View(bytes, 4), true)->max, 7);
  std::vector<std::uint8_t> colors = {9, 8, 7, 255, 20, 21, 22, 0};
  EXPECT_EQ(MinMax(View(colors, 2, 4), false)->max, 22) << "the fourth channel is no color";
  EXPECT_EQ(MinMax(View(colors, 2, 4), false)->min, 7);
  EXPECT_FALSE(MinMax({}, false));
}

TEST(ImageOps, CopiesRepeatTheirEdges) {
  std::vector<std::uint16_t> small = {1, 2, 3, 4}, large(16);
  // The source lands at column 1, row 1, and the ring around it repeats the nearest source pixel.
  CopyReplicateBorder(View(small, 2), View(large, 4), 1, 1);
  EXPECT_THAT(large, ElementsAre(1, 1, 2, 2, 1, 1, 2, 2, 3, 3, 4, 4, 3, 3, 4, 4));
  std::vector<std::uint8_t> bytes(4, 7);
  EXPECT_THROW(CopyImage(View(bytes, 2), View(large, 4)), std::invalid_argument);
}

TEST(ImageOps, GrayBecomesAnOpaqueColor) {
  std::vector<std::uint16_t> gray = {7, 900}, color(8);
  // The fourth channel gets 255 even where samples have 16 bits.
  GrayToColor(View(gray, 2), View(color, 2, 4));
  EXPECT_THAT(color, ElementsAre(7, 7, 7, 255, 900, 900, 900, 255));
}

TEST(ImageOps, AKernelIsTurnedAndLeavesTheBorder) {
  std::vector<std::int16_t> source(25, -100), target(25, 1);
  source[12] = 900;
  std::vector<std::int32_t> kernel(9);
  kernel[0] = 2;  // takes the pixel to the upper left
  // Weight 2 over divisor 2 keeps values as they are. The 900 moves from index 12, the center, to
  // index 6, one row up and one column left. Only the inner 3 x 3 pixels have a whole window, so
  // the outer ones keep their 1.
  FilterKernel(View(source, 5), View(target, 5), 3, kernel, 2, true);
  std::vector<std::int16_t> expected(25, 1);
  for (const int i : {6, 7, 8, 11, 12, 13, 16, 17, 18}) expected[i] = -100;
  expected[6] = 900;
  EXPECT_THAT(target, ElementsAreArray(expected));

  FilterRank(View(source, 5), View(target, 5), 3, RankFilter::Median, true);
  EXPECT_EQ(target[12], -100) << "a lone pixel goes";
  FilterRank(View(source, 5), View(target, 5), 3, RankFilter::Maximum, true);
  EXPECT_EQ(target[6], 900);
}

TEST(ImageOps, FiltersOfAnySizeAreThoseOfTheirWindow) {
  std::vector<std::uint16_t> source(23 * 17);
  std::uint32_t state = 1;
  for (auto& sample : source)
    sample = static_cast<std::uint16_t>((state = state * 69069 + 1) >> 16);
  for (const int size : {1, 2, 3, 5, 17}) {
    for (const auto& [rank, place] :
         {std::pair(RankFilter::Minimum, 0), std::pair(RankFilter::Median, size * size / 2),
          std::pair(RankFilter::Maximum, size * size - 1)}) {
      // Starting from a copy of the source shows whether a filter touches pixels that have no
      // whole window.
      std::vector<std::uint16_t> target = source, expected = source;
      FilterRank(View(source, 23), View(target, 23), size, rank, false);
      for (int y = 0; y + size <= 17; ++y) {
        for (int x = 0; x + size <= 23; ++x) {
          std::vector<std::uint16_t> window;
          for (int i = 0; i < size * size; ++i) {
            window.push_back(source[(y + i / size) * 23 + x + i % size]);
          }
          std::ranges::sort(window);
          // An even window has no center: for size 2 the offset is (2 - 1) / 2 = 0, its upper left
          // pixel. Its median is the third of the four sorted values.
          expected[(y + (size - 1) / 2) * 23 + x + (size - 1) / 2] = window[place];
        }
      }
      EXPECT_EQ(target, expected) << size << " " << place;
    }
  }
  std::vector<std::uint16_t> narrow(3 * 17);
  // No window of 5 fits into 3 columns, which must pass without an exception.
  EXPECT_NO_THROW(FilterKernel(View(source, 23), View(narrow, 3), 5,
                               std::vector<std::int32_t>(25, 1), 25, false));
}

TEST(ImageOps, ResizingKeepsRampsAndLevels) {
  for (const auto how : {Interpolation::Nearest, Interpolation::Linear, Interpolation::Cubic}) {
    for (const int width : {5, 40, 333}) {
      std::vector<std::uint16_t> ramp(100 * 4), scaled(std::size_t(width) * 9);
      for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = 1000 + i % 100 * 100;
      Resize(View(ramp, 100), View(scaled, width), how);
      // Near the ends the ramp cannot continue, so those pixels are left out, 8 on each side at
      // width 333.
      const int edge = 2 + width / 50;
      for (int x = edge; x < width - edge; ++x) {
        // Pixel centers are mapped, not corners: at width 5, x = 2 lies at 49.5 in the ramp, so
        // 5950 is expected. Nearest may be off by half a step of 100, hence 51.
        const double place = (x + 0.5) * 100 / width - 0.5;
        EXPECT_NEAR(scaled[width * 4 + x], 1000 + place * 100,
                    how == Interpolation::Nearest ? 51 : 2)
            << width << " " << x;
      }
    }
  }
}

}  // namespace
}  // namespace station
