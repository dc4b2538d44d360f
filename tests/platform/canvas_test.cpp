#include "platform/canvas.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace station {
namespace {

// The drawing library can write beyond its memory here, which ends the program.
TEST(Canvas, DottedLinesCrossPicturesOfAnyWidth) {
  for (int width = 60; width < 700; width += 7) {
    Bitmap bitmap(width, 100, Bitmap::Format::Color);
    bitmap.Fill(0);
    Canvas canvas(bitmap);
    for (double y = 5; y < 90; y += 3.3) {
      const TFloat64Point line[] = {{-20, y}, {width + 20.0, y + 1.7}};
      canvas.Polyline(line, {.Width = 1, .Dotted = true, .Shadow = false});
    }
  }
}

// Dates of prior studies are written so, in whatever color users have chosen for texts.
TEST(Canvas, ReversedTextsAreLegibleInAnyColor) {
  for (const std::uint32_t color : {0xFFFFFFu, 0xFFFF00u, 0x808080u, 0x000080u, 0x000000u}) {
    Bitmap bitmap(60, 20, Bitmap::Format::Color);
    bitmap.Fill(128);
    Canvas(bitmap).ReversedText("2024", {2, 2}, {}, color);
    int legible = 0;
    for (int y = 4; y < 14; ++y) {
      for (int x = 4; x < 24; ++x) {
        legible += std::abs(Bitmap::ToGray(bitmap.Pixel(x, y)) - Bitmap::ToGray(color)) > 100;
      }
    }
    EXPECT_GT(legible, 20) << std::hex << color;
  }
}

}  // namespace
}  // namespace station
