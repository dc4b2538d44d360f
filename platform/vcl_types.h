#pragma once

#include <cstdint>

namespace station {

// Days since 1899-12-30; the fraction is the time of day, also before that date: -1.25 is 06:00 on
// 1899-12-29.
using TDateTime = double;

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
