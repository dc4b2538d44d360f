/*
 * Weighs every pixel by its lowest byte and returns the weighted mean place; a single bright pixel
 * at (3, 4) gives its middle, (3.5, 4.5).
 */
#pragma once

#include "platform/bitmap.h"
#include "platform/float64_point.h"

namespace station {

// The middle of all that is bright.
inline TFloat64Point CenterOfLight(const Bitmap& bitmap) {
  double light = 0, x_moment = 0, y_moment = 0;
  for (int y = 0; y < bitmap.Height(); ++y) {
    for (int x = 0; x < bitmap.Width(); ++x) {
      const double gray = bitmap.Pixel(x, y) & 0xFF;
      light += gray;
      x_moment += gray * (x + 0.5);
      y_moment += gray * (y + 0.5);
    }
  }
  return {x_moment / light, y_moment / light};
}

}  // namespace station
