#pragma once

#include <cstdint>

namespace station {

// A place on the screen or in an image.
struct TPoint {
  std::int32_t X = 0;
  std::int32_t Y = 0;

  bool operator==(const TPoint&) const = default;
};

// A rectangle of whole pixels; Right and Bottom lie just outside.
struct TRect {
  std::int32_t Left = 0;
  std::int32_t Top = 0;
  std::int32_t Right = 0;
  std::int32_t Bottom = 0;

  std::int32_t Width() const { return Right - Left; }
  std::int32_t Height() const { return Bottom - Top; }
  bool operator==(const TRect&) const = default;
};

}  // namespace station
