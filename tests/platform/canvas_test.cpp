#include "platform/canvas.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace station
