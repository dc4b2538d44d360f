/*
 * Checks the color conversions against fixed expected bytes, and the YBR to RGB formula against
 * floating-point arithmetic over a grid of values. Samples take one, two or four bytes, lowest
 * byte first, and the order argument says which end of an RGB pixel holds red. Several conversions
 * get one buffer as both source and target, so they must also work in place.
 */
#include "dicomlib/codec/color.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

// The narrow samples lie in the first half of the doubled buffer and are spread over all of it, so
// 255 becomes the bytes 255, 0.
Bytes widened(Bytes samples) {
  const std::size_t count = samples.size();
  samples.resize(2 * count);
  WidenSamples(samples);
  return samples;
}

TEST(Color, KnownColorsConvertBothWays) {
  // Pure red does not return exactly: Y is 76.2 and becomes 76, Cr is 255.5 and ends at 255, and
  // 76 + 1.402 * 127 gives 254 on the way back.
  const struct {
    Bytes rgb, ybr, back;
  } cases[] = {
      {{0, 0, 0}, {0, 128, 128}, {0, 0, 0}},
      {{255, 255, 255}, {255, 128, 128}, {255, 255, 255}},
      {{255, 0, 0}, {76, 85, 255}, {254, 0, 0}},
  };
  for (const auto& c : cases) {
    Bytes pixel(3);
    ConvertRGBToYBR(c.rgb, 1, ColorOrder::kRedFirst, pixel.data());
    EXPECT_EQ(pixel, c.ybr);
    ConvertYBRToRGB(pixel, 1, ColorOrder::kRedFirst);
    EXPECT_EQ(pixel, c.back);

    Bytes wide = widened(c.rgb);
    ConvertRGBToYBR(wide, 2, ColorOrder::kRedFirst, wide.data());
    EXPECT_EQ(wide, widened(c.ybr));
    ConvertYBRToRGB(wide, 2, ColorOrder::kRedFirst);
    EXPECT_EQ(wide, widened(c.back));
  }
}

TEST(Color, YbrToRgbIsTheFullRangeTransformForAllValues) {
  for (int y = 0; y < 256; y += 5) {
    for (int cb = 0; cb < 256; ++cb) {
      for (int cr = 0; cr < 256; cr += 3) {
        Bytes pixel = {static_cast<std::uint8_t>(y), static_cast<std::uint8_t>(cb),
                       static_cast<std::uint8_t>(cr)};
        ConvertYBRToRGB(pixel, 1, ColorOrder::kBlueFirst);
        const double blue = y + 1.772 * (cb - 128);
        const double green = y - 0.344136 * (cb - 128) - 0.714136 * (cr - 128);
        const double red = y + 1.402 * (cr - 128);
        // Rounding to the nearest integer costs up to 0.5; the remaining 0.01 is slack for inexact
        // coefficients.
        ASSERT_NEAR(pixel[0], std::clamp(blue, 0.0, 255.0), 0.51);
        ASSERT_NEAR(pixel[1], std::clamp(green, 0.0, 255.0), 0.51);
        ASSERT_NEAR(pixel[2], std::clamp(red, 0.0, 255.0), 0.51);
      }
    }
  }
}

TEST(Color, WideSamplesCountUpTo255) {
  const Bytes rgb = {0x2C, 1, 0x2C, 1, 0x2C, 1};  // three times 300
  Bytes ybr(6);
  ConvertRGBToYBR(rgb, 2, ColorOrder::kRedFirst, ybr.data());
  EXPECT_EQ(ybr, widened({255, 128, 128}));

  Bytes deep(12, 0xFF);
  ConvertRGBToYBR(deep, 4, ColorOrder::kRedFirst, deep.data());
  EXPECT_EQ(deep, (Bytes{255, 0, 0, 0, 128, 0, 0, 0, 128, 0, 0, 0}));
  deep.assign(12, 0xFF);
  ConvertYBRToRGB(deep, 4, ColorOrder::kRedFirst);
  EXPECT_EQ(deep, (Bytes{255, 0, 0, 0, 255, 0, 0, 0, 255, 0, 0, 0}));
}

TEST(Color, PackedPairsShareTheirChrominance) {
  Bytes pixels(6);
  // The packed layout is Y, Y, Cb, Cr. Neutral chrominance returns 16 and 235 unchanged, so the
  // luminance is not stretched to the full range.
  ExpandYBR422ToRGB(Bytes{16, 235, 128, 128}, 1, ColorOrder::kBlueFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{16, 16, 16, 235, 235, 235}));
  ExpandYBR422ToRGB(Bytes{76, 76, 85, 255}, 1, ColorOrder::kBlueFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{0, 0, 254, 0, 0, 254}));
}

TEST(Color, ReversibleTransformIsUndone) {
  // For the second pixel green is 100 - (8 + 4) / 4 = 97, red is 4 + 97 = 101 and blue is 8 + 97 =
  // 105.
  Bytes pixels = {100, 0, 0, 100, 8, 4};
  ConvertRCTToRGB(pixels, 1, ColorOrder::kRedFirst);
  EXPECT_EQ(pixels, (Bytes{100, 100, 100, 101, 97, 105}));
}

TEST(Color, PlanesAndOrders) {
  const Bytes planes = {1, 2, 3, 4, 5, 6};
  Bytes pixels(6);
  PlanarToInterleavedRGB(planes, 1, ColorOrder::kRedFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{1, 3, 5, 2, 4, 6}));
  PlanarToInterleavedRGB(planes, 2, ColorOrder::kBlueFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{5, 6, 3, 4, 1, 2}));
  SwapRedAndBlue(pixels, 2, pixels.data());
  EXPECT_EQ(pixels, planes);
}

TEST(Color, ImportedPixelsAreReshapedInPlace) {
  Bytes pixels = {1, 2, 3, 255, 4, 5, 6, 255, 7, 8, 9, 255};
  RGBXToRGB(pixels.data(), 3);
  pixels.resize(9);
  EXPECT_EQ(pixels, (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9}));
  // Three two-byte samples give the bytes 1, 2, 3; the six bytes behind them must stay as they
  // are.
  NarrowSamples(Bytes{1, 0, 2, 0, 3, 0}, 2, 7, pixels.data());
  EXPECT_EQ(pixels, (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9}));
}

TEST(Color, OneColoredPixelInAHundredMakesAPictureColored) {
  const auto picture = [](std::size_t colored) {
    Bytes pixels(3 * 200, 100);
    for (std::size_t i = 0; i < colored; ++i) pixels[3 * i] = 200;
    return pixels;
  };
  // One colored pixel in 200 is tolerated, two reach the hundredth and tip the answer, and an
  // empty picture does not count as gray.
  EXPECT_TRUE(IsMostlyGray(picture(1)));
  EXPECT_FALSE(IsMostlyGray(picture(2)));
  EXPECT_FALSE(IsMostlyGray({}));
}

}  // namespace
}  // namespace quennic
