#pragma once

#include <cstdint>

#include "imaging/image_frame.h"
#include "imaging/presentation.h"

namespace station {

// Whether high stored values are dark.
bool IsNegative(const ImageFrame& frame, const Presentation& presentation);

// The stored values that what is drawn into the pixels of an image has: black and white are so in
// every window, and a gray is one in the window that is shown.
struct StoredGrays {
  std::int32_t Black = 0;
  std::int32_t White = 0;

  StoredGrays(const ImageFrame& frame, const Presentation& presentation);

  std::uint16_t At(std::uint16_t gray) const;  // 65535 is white

 private:
  double darkest_ = 0;  // of the window
  double brightest_ = 0;
};

// Stored values on their way through a picture with colors: the low byte as green, the high one as
// red.
constexpr std::uint32_t ColorOfStoredValue(std::uint16_t value) {
  return 0xFF000000u | (value & 0xFFu) << 8 | (value >> 8) << 16;
}

}  // namespace station
