/*
 * Checks two ways to bring out detail. The unsharp mask is compared with a plain reference that
 * sums up the surroundings of each compared pixel anew, on synthetic waves of several sample
 * types. The sharpness palette is compared with grays that follow by hand from a handful of
 * counted pixels, and with the ordinary window palette where both must agree. Frames are built in
 * memory, so no test depends on a file.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>

#include "imaging/sharpness_palette.h"
#include "imaging/unsharp_mask.h"
#include "platform/image_ops.h"

namespace station {
namespace {

// Waves with some noise on them, from `low` to `high`.
template <class Sample>
ImageFrame Waves(int columns, int rows, int low, int high) {
  ImageFrame frame{.Columns = columns,
                   .Rows = rows,
                   .BitsAllocated = sizeof(Sample) * 8,
                   .HighBit = sizeof(Sample) == 1 ? 7 : 11,
                   .IsSigned = std::is_signed_v<Sample>};
  // The seed is the default one, so each run sees the same noise.
  std::minstd_rand random;
  std::vector<Sample> samples;
  for (int i = 0; i < columns * rows; ++i) {
    // The column is i % columns and the row is i / columns, a whole number before it is divided by
    // 14.0.
    const double wave = std::sin(i % columns / 9.0) * std::cos(i / columns / 14.0);
    // The share runs from 0.5 - 0.4 = 0.1 to just below 1, so samples stay between the limits: 0
    // to 4000 gives about 400 to 3996.
    const double share = 0.5 + 0.4 * wave + 0.1 * (random() % 100) / 100;
    samples.push_back(static_cast<Sample>(low + share * (high - low)));
  }
  frame.Pixels.resize(samples.size() * sizeof(Sample));
  std::memcpy(frame.Pixels.data(), samples.data(), frame.Pixels.size());
  return frame;
}

// Places beyond an edge repeat the nearest sample of the border, which lets Mean run over the
// edges.
template <class Sample>
int At(const ConstImageView& view, int x, int y) {
  return view.Row<Sample>(std::clamp(y, 0, view.height - 1))[std::clamp(x, 0, view.width - 1)];
}

// The size must be odd: 11 / 2 = 5 on both sides makes 11 samples across, and the sum is divided
// by 11 twice.
template <class Sample>
double Mean(const ConstImageView& view, int x, int y, int size) {
  std::int64_t sum = 0;
  for (int j = y - size / 2; j <= y + size / 2; ++j) {
    for (int i = x - size / 2; i <= x + size / 2; ++i) sum += At<Sample>(view, i, j);
  }
  return double(sum) / size / size;
}

// One pixel after the other, each from all around it.
template <class Sample>
int Masked(const ConstImageView& view, int x, int y, int background, double degree, int low,
           int high) {
  const int middle = std::lrint(Mean<Sample>(view, x, y, 11));
  // Surroundings at or above the upper end of the window are left as they are.
  if (middle >= high) return At<Sample>(view, x, y);
  const int large = std::lrint(Mean<Sample>(view, x, y, background));
  // Whole numbers on purpose of the comparison: the half is cut towards zero, so middle 100 and
  // large 81 give 9 - 100 = -91.
  const int t = (middle - large) / 2 - middle;
  // In a flat area of 100 with the window 30 to 220 and degree 0.5, t is -100 and the first term 6
  // * 0. What remains is 100 - 0.25 * (100 - 125) = 106.25, a quarter of the way to the middle of
  // the window.
  const double value = (10 * degree + 1) * (Mean<Sample>(view, x, y, 3) + t) + large -
                       0.25 * (large - (low + high) / 2);
  return std::clamp<int>(std::lrint(value), low, high);
}

template <class Sample>
void ExpectMask(const ImageFrame& frame, int background, int low, int high) {
  PixelBuffer pixels(frame.Pixels.size());
  ImageView target{pixels.data(),       frame.Columns,    frame.Rows, 1,
                   frame.BitsAllocated, frame.View().step};
  // The limits come as stored values, but the mask takes them rescaled. With slope -2 and
  // intercept 10, -700 and 900 become 1410 and -1790, so the first is the larger one.
  const ValueRange shown{low * frame.RescaleSlope + frame.RescaleIntercept,
                         high * frame.RescaleSlope + frame.RescaleIntercept};
  ApplyUnsharpMask(frame, {.Degree = 0.5, .Shown = shown}, frame.View(), target);
  // The reference reads up to 127 by 127 samples for one pixel, so a grid of pixels has to do.
  for (int y = 0; y < frame.Rows; y += 3) {
    for (int x = 0; x < frame.Columns; x += 5) {
      ASSERT_EQ(At<Sample>(target, x, y),
                Masked<Sample>(frame.View(), x, y, background, 0.5, low, high))
          << x << ", " << y;
    }
  }
}

TEST(UnsharpMask, AmplifiesWhatDiffersFromItsSurroundings) {
  // One column fewer, 186 instead of 187, and the background shrinks from 127 to 63 samples.
  ExpectMask<std::uint8_t>(Waves<std::uint8_t>(187, 190, 20, 250), 127, 30, 220);
  ExpectMask<std::uint8_t>(Waves<std::uint8_t>(186, 190, 20, 250), 63, 30, 220);
  ExpectMask<std::uint16_t>(Waves<std::uint16_t>(90, 131, 0, 4000), 63, 500, 3500);
  ImageFrame ct = Waves<std::int16_t>(131, 80, -1000, 1500);
  ct.RescaleSlope = -2;  // the window's ends change places
  ct.RescaleIntercept = 10;
  ExpectMask<std::int16_t>(ct, 63, -700, 900);
}

TEST(UnsharpMask, LeavesPaddingAndTheBorderWhereItIsToldTo) {
  ImageFrame frame = Waves<std::uint16_t>(300, 290, 100, 4000);
  auto* samples = reinterpret_cast<std::uint16_t*>(frame.Pixels.data());
  // The waves start at about 490 here, so this sample in the middle is the only one with the
  // padding value.
  samples[150 * 300 + 150] = 5;
  frame.Padding = {5, 5};
  PixelBuffer pixels(frame.Pixels.size());
  const ImageView target{pixels.data(), 300, 290, 1, 16, 600};
  UnsharpMask mask{.Degree = 0.9, .Shown = {0, 4095}, .EntireImage = false};
  ApplyUnsharpMask(frame, mask, frame.View(), target);
  EXPECT_EQ(At<std::uint16_t>(target, 150, 150), 5);
  int changed = 0;
  for (int y = 0; y < 290; ++y) {
    for (int x = 0; x < 300; ++x) {
      const bool is_same = At<std::uint16_t>(target, x, y) == samples[y * 300 + x];
      // Half of 127 is 63: nearer to the edge the background would reach out of the image.
      const bool is_border = x < 63 || y < 63 || x >= 236 || y >= 225;
      ASSERT_TRUE(is_same || !is_border) << x << ", " << y;
      changed += !is_same;
    }
  }
  // Inside the border lie 173 * 162 = 28026 samples; most of them have to change, or the test
  // above would pass for a mask that does nothing.
  EXPECT_GT(changed, 20000);

  const std::uint16_t whole = At<std::uint16_t>(target, 101, 101);
  // The right and lower ends are exclusive. The part must come out as it did within the whole, and
  // the samples around it, masked by the first call, must be those of the source again.
  mask.Part = TRect{100, 100, 120, 110};
  ApplyUnsharpMask(frame, mask, frame.View(), target);
  EXPECT_EQ(At<std::uint16_t>(target, 101, 101), whole);
  for (int y = 0; y < 290; ++y) {
    for (int x = 0; x < 300; ++x) {
      const bool is_part = x >= 100 && x < 120 && y >= 100 && y < 110;
      ASSERT_TRUE(is_part || At<std::uint16_t>(target, x, y) == samples[y * 300 + x]);
    }
  }
}

// A frame whose value n occurs `counts[n - 10]` times.
ImageFrame Counted(const std::vector<int>& counts) {
  ImageFrame frame{.Rows = 1, .BitsAllocated = 8, .HighBit = 7};
  for (std::size_t i = 0; i < counts.size(); ++i) {
    frame.Pixels.insert(frame.Pixels.end(), counts[i], std::byte(10 + i));
  }
  // Known only after all values are in, as the frame is a single row.
  frame.Columns = frame.Pixels.size();
  return frame;
}

std::vector<int> Grays(const ImageFrame& frame, const Presentation& presentation) {
  const auto palette = MakeSharpnessPalette(frame, presentation);
  // The grays of the values 9 to 15: the five that Counted makes here, and one on either side.
  return {palette.begin() + 9, palette.begin() + 16};
}

TEST(SharpnessPalette, GivesGraysToWhereThePixelsAre) {
  const ImageFrame frame = Counted({5, 10, 70, 10, 10});
  Presentation presentation{.WindowCenter = 12, .WindowWidth = 5, .SharpnessDegree = 1.7};
  // The first value, 10, is black and its count is left out. The other 100 pixels share the 255
  // steps: 11 has 10 of them and gets 25.5, 12 has 80 up to there and gets 204. A degree above 1
  // does no more than 1.
  EXPECT_EQ(Grays(frame, presentation), (std::vector{0, 0, 26, 204, 230, 255, 255}));
  presentation.SharpnessDegree = 0.5;
  // Halfway between the window and the spread grays: for 11 that is (63.75 + 25.5) / 2, about 45.
  EXPECT_EQ(Grays(frame, presentation), (std::vector{0, 0, 45, 166, 210, 255, 255}));

  presentation.Inverse = true;  // the darkest, 14, counts first
  presentation.SharpnessDegree = 1;
  // Counted from 14 downwards without its own 10 pixels, 95 remain: 13 gets 255 * 10 / 95, about
  // 27, and 12 gets 255 * 80 / 95, about 215.
  EXPECT_EQ(Grays(frame, presentation), (std::vector{255, 255, 242, 215, 27, 0, 0}));

  presentation.Inverse = false;
  presentation.WindowWidth = 3;  // 11 to 13: others are black or white
  // Now 11 is the first and 80 pixels remain, so 12 gets 255 * 70 / 80, about 223.
  EXPECT_EQ(Grays(frame, presentation), (std::vector{0, 0, 0, 223, 255, 255, 255}));
}

// Also where the window is wider than the values that occur.
TEST(SharpnessPalette, StoredValuesLookTheSameInTheWindow) {
  const ImageFrame frame = Counted({5, 10, 70, 10, 10});
  for (const bool inverse : {false, true}) {
    Presentation presentation{
        .WindowCenter = 64, .WindowWidth = 128, .Inverse = inverse, .SharpnessDegree = 0.5};
    const auto palette = MakeSharpnessPalette(frame, presentation);
    const auto table = MakeSharpnessTable(frame, presentation);
    const auto window = MakePalette(frame, presentation);
    for (int value = 10; value < 15; ++value) {
      // The table leads from stored value to stored value, and the window then makes the gray. One
      // value is about two grays in a window of 128, hence the tolerance.
      EXPECT_NEAR(window[table[value]], palette[value], 2) << value;
    }
  }
}

TEST(SharpnessPalette, FollowsTheWindowOfValuesBelowOne) {
  ImageFrame frame = Counted({5, 10, 70, 10, 10});
  Presentation presentation{.WindowCenter = 12, .WindowWidth = 5, .SharpnessDegree = 1};
  const std::vector<int> grays = Grays(frame, presentation);
  // Slope, center and width shrink alike, so the same stored values lie in the window. Rounding
  // the window to whole numbers would lose it.
  frame.RescaleSlope = 0.001;
  presentation.WindowCenter = 0.012;
  presentation.WindowWidth = 0.005;
  EXPECT_EQ(Grays(frame, presentation), grays);
}

TEST(SharpnessPalette, FollowsAModalityTableThatFalls) {
  ImageFrame frame = Counted({5, 10, 70, 10, 10});
  Presentation presentation{.WindowCenter = 12, .WindowWidth = 5, .SharpnessDegree = 1};
  const std::vector<int> grays = Grays(frame, presentation);
  std::vector<std::uint16_t> entries(256);
  // Filled from the back: the entry for 12 is 243. The falling table and the inverse presentation
  // cancel each other, so the grays are the same as without both.
  std::iota(entries.rbegin(), entries.rend(), 0);
  frame.ModalityLUT = {0, 8, std::move(entries)};
  presentation.WindowCenter = 255 - 12;
  presentation.Inverse = true;
  EXPECT_EQ(Grays(frame, presentation), grays);
}

TEST(SharpnessPalette, IsThatOfTheWindowWhereThereIsNothingToSpread) {
  Presentation presentation{.WindowCenter = 128, .WindowWidth = 256, .SharpnessDegree = 0.6};
  // A single value leaves no steps to share out, and a degree of 0 takes nothing from the spread
  // grays.
  EXPECT_EQ(MakeSharpnessPalette(Counted({9}), presentation),
            MakePalette(Counted({9}), presentation));
  presentation.SharpnessDegree = 0;
  EXPECT_EQ(MakeSharpnessPalette(Counted({9, 9, 9}), presentation),
            MakePalette(Counted({9, 9, 9}), presentation));
}

}  // namespace
}  // namespace station
