/*
 * Checks the windows that FindAutoWindow chooses for synthetic images, and the histogram helpers.
 * MakeBody turns a list of tissues into a frame of one row, with normally distributed values
 * around each mean. The tests then compare the lower end of the window, Center - Width / 2, and
 * the upper end, Center + Width / 2, with those means. As the random generators have constant
 * seeds, a list of tissues gives the same frame whenever it is built, and padded and plain frames
 * can be compared.
 */
#include "imaging/auto_window.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "imaging/pixel_analyser.h"

namespace station {
namespace {

// Mean and deviation are values after rescaling, not stored ones. A deviation of 0 makes the
// pixels equal, and 0 pixels leave the tissue out.
struct Tissue {
  double mean, deviation;
  int pixels;
};

// An image of these tissues, in the stored values of a CT that begins at -1024.
ImageFrame MakeBody(const std::vector<Tissue>& tissues) {
  std::mt19937 random(1);
  std::vector<std::int16_t> samples;
  for (const Tissue& tissue : tissues) {
    std::normal_distribution<> spread;  // some tissues have none, which it wouldn't take
    for (int i = 0; i < tissue.pixels; ++i) {
      const double value = tissue.mean + tissue.deviation * spread(random);
      // Stored values end up between 0 and 4024, and the cast cuts off fractions: 50.7 is stored
      // as 1074 and rescaled to 50.
      samples.push_back(static_cast<std::int16_t>(std::clamp(value, -1024.0, 3000.0) + 1024));
    }
  }
  ImageFrame frame;
  frame.Columns = static_cast<int>(samples.size());
  frame.Rows = 1;
  frame.IsSigned = true;
  frame.RescaleIntercept = -1024;
  frame.Pixels.resize(samples.size() * 2);
  std::memcpy(frame.Pixels.data(), samples.data(), frame.Pixels.size());
  return frame;
}

TEST(AutoWindow, ShowsTheSoftTissueOfAnAbdomen) {
  const ImageFrame abdomen =
      MakeBody({{-1000, 15, 90'000}, {-100, 25, 50'000}, {50, 25, 100'000}, {400, 150, 8'000}});
  const auto window = FindAutoWindow(abdomen, "CT", false, false);
  ASSERT_TRUE(window);
  // Soft tissue has a mean of 50 and a deviation of 25, so 20 and 80 lie just beyond one deviation
  // on either side. A window from the air at -1000 up to 300 would already be 1300 wide.
  EXPECT_LT(window->Center - window->Width / 2, 20);
  EXPECT_GT(window->Center + window->Width / 2, 80);
  EXPECT_GT(window->Center + window->Width / 2, 300) << "contrast medium isn't all white";
  EXPECT_LT(window->Width, 1000) << "neither air nor metal matter";
}

TEST(AutoWindow, HoldsMostOfAProjectionImageHoweverItIsShown) {
  const ImageFrame chest = MakeBody({{500, 200, 60'000}, {1500, 300, 80'000}});
  for (const bool inverse : {false, true}) {
    const auto window = FindAutoWindow(chest, "DX", inverse, false);
    ASSERT_TRUE(window);
    EXPECT_LT(window->Center - window->Width / 2, 600);
    EXPECT_GT(window->Center + window->Width / 2, 1800);
  }
}

// Where most of an image lies at the upper end, it would be white throughout.
TEST(AutoWindow, LeavesRoomAboveAProjectionImage) {
  const ImageFrame chest = MakeBody({{500, 200, 20'000}, {2000, 50, 100'000}});
  const auto window = FindAutoWindow(chest, "CR", false, false);
  ASSERT_TRUE(window);
  EXPECT_GT(window->Center + window->Width / 2, GetMinMaxPValue(chest).Max + 100);
}

// Beside a breast or an arm, an image holds the highest or the lowest values, and bright letters.
TEST(AutoWindow, ShowsTheAnatomyBesideDirectExposure) {
  // The arm has 100,000 pixels, so the exposed area grows from nothing to four times its size. Its
  // value of 100 lies below the arm and 2500 above it; the last tissue is the letters.
  for (const int exposed : {0, 20'000, 40'000, 70'000, 150'000, 400'000}) {
    for (const double background : {100, 2500}) {
      const ImageFrame arm = MakeBody(
          {{1200, 200, 60'000}, {1900, 150, 40'000}, {background, 15, exposed}, {3000, 0, 300}});
      for (const char* modality : {"MG", "XA", "RF"}) {
        const auto window = FindAutoWindow(arm, modality, false, false);
        ASSERT_TRUE(window);
        EXPECT_LT(window->Center - window->Width / 2, 1200) << modality << exposed << background;
        EXPECT_GT(window->Center + window->Width / 2, 1900) << modality << exposed << background;
      }
    }
  }
}

// The tube's beam is weaker towards an edge.
TEST(AutoWindow, ShowsTheBreastBesideUnevenExposure) {
  const ImageFrame raw = MakeBody({{-600, 120, 80'000}, {2200, 200, 110'000}});
  for (const char* modality : {"MG", "IO", "PX"}) {
    const auto window = FindAutoWindow(raw, modality, false, false);
    ASSERT_TRUE(window);
    EXPECT_LT(window->Center - window->Width / 2, -600) << modality;
    EXPECT_GT(window->Center + window->Width / 2, -600) << modality;
  }
}

// It isn't taken for direct exposure.
TEST(AutoWindow, ShowsABrightBreastThatFillsMostOfTheImage) {
  for (const int pixels : {60'000, 150'000, 400'000}) {
    const ImageFrame breast = MakeBody({{-1000, 3, 50'000}, {1200, 150, pixels}});
    for (const char* modality : {"MG", "IO", "PX"}) {
      const auto window = FindAutoWindow(breast, modality, false, false);
      ASSERT_TRUE(window);
      EXPECT_GT(window->Center + window->Width / 2, 1200) << modality << pixels;
    }
  }
}

TEST(AutoWindow, PaddingDoesNotCount) {
  const std::vector<Tissue> head = {{-1000, 10, 30'000}, {35, 10, 60'000}, {900, 200, 10'000}};
  std::vector<Tissue> padded = head;
  padded.push_back({-1024, 0, 100'000});
  ImageFrame frame = MakeBody(padded);
  // Takes the frame by reference, so it sees the padding and the samples that are changed between
  // its calls. Some tolerance is needed because the noise also takes a few pixels of the head's
  // air to the stored value 0, where they pass for padding.
  const auto expect_window_of_head = [&](const char* modality) {
    const auto window = FindAutoWindow(frame, modality, false, false);
    const auto expected = FindAutoWindow(MakeBody(head), modality, false, false);
    ASSERT_TRUE(window && expected);
    EXPECT_NEAR(window->Center, expected->Center, 15) << modality;
    EXPECT_NEAR(window->Width, expected->Width, 30) << modality;
  };
  frame.Padding = {0, 0};
  for (const char* modality : {"CT", "PT"}) expect_window_of_head(modality);

  // Lossy compression changes it.
  auto* const samples = reinterpret_cast<std::int16_t*>(frame.Pixels.data());
  // The pixels of stored value 0 now spread from -2000 to -1981, though the frame names just -2000
  // as its padding.
  for (int i = 0; i < frame.Columns; ++i) {
    if (samples[i] == 0) samples[i] = static_cast<std::int16_t>(-2000 + i % 20);
  }
  frame.Padding = {-2000, -2000};
  expect_window_of_head("CT");
}

TEST(AutoWindow, SpecialImages) {
  const ImageFrame flat = MakeBody({{7, 0, 100}});
  for (const char* modality : {"CT", "NM"}) {
    EXPECT_FALSE(FindAutoWindow(flat, modality, false, false)) << modality;
  }
  ImageFrame bits = flat;
  bits.HighBit = 0;
  EXPECT_EQ(FindAutoWindow(bits, "CT", false, false)->Width, 1);

  ImageFrame two_values = MakeBody({{10, 0, 50}, {11, 0, 50}});
  // Neighbouring values are one slope apart and the window is two slopes wide: 0.002 for a slope
  // of 0.001, which a width in whole numbers would miss.
  for (const double slope : {1.0, 0.001}) {
    two_values.RescaleSlope = slope;
    EXPECT_NEAR(FindAutoWindow(two_values, "MR", false, false)->Width, 2 * slope, slope / 1000);
  }
  const ImageFrame spread = MakeBody({{100, 0, 50}, {300, 0, 50}});
  EXPECT_EQ(FindAutoWindow(spread, "pt", false, false)->Width, 200);
  EXPECT_EQ(FindAutoWindow(spread, "pt", false, false)->Center, 200);
}

// Whatever an image holds, the search ends and gives a window within its values.
TEST(AutoWindow, StaysWithinTheImage) {
  std::mt19937 random(2);
  for (int round = 0; round < 300; ++round) {
    std::vector<Tissue> tissues;
    for (int i = random() % 4 + 1; i > 0; --i) {
      tissues.push_back(
          {double(random() % 3000) - 1000, double(random() % 300), int(random() % 3000) + 1});
    }
    const ImageFrame frame = MakeBody(tissues);
    const ValueRange range = GetMinMaxPValue(frame);
    for (const char* modality : {"CT", "MR", "MG", "CR", "OT"}) {
      // Odd rounds are inverse, and the last argument is true unless the round is divisible by
      // three, so the first four rounds already see each combination.
      const auto window = FindAutoWindow(frame, modality, round % 2, round % 3);
      if (!window) continue;
      EXPECT_GT(window->Width, 0) << round << modality;
      const double room = modality == std::string_view("CR") ? 1.25 : 1;  // beyond what occurs
      // The 1 allows for a window that is one step wider than the range, as for the values 10 and
      // 11 in SpecialImages, whose window has a width of 2.
      EXPECT_LE(window->Width, (range.Max - range.Min) * room + 1) << round << modality;
      EXPECT_GE(window->Center, range.Min) << round << modality;
      EXPECT_LE(window->Center, range.Max) << round << modality;
    }
  }
}

TEST(Histogram, ClosesGapsAndCutsSpikes) {
  ImageFrame frame = MakeBody({{0, 0, 4}, {2, 0, 4}});
  Histogram histogram(frame);
  // The empty value 1 counts as a bin, so 0 and 2 lie two bins apart. Of the 4 pixels in the
  // lowest bin, smoothing leaves 2.
  EXPECT_EQ(histogram.MaxBin - histogram.MinBin, 2);
  EXPECT_EQ(SmoothDistribution(histogram)[histogram.MinBin], 2)
      << "shared with the empty neighbour";
}

}  // namespace
}  // namespace station
