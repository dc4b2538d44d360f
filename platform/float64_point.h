/*
 * Points and rectangles in floating point, as plain values that can be computed at compile time.
 * They convert implicitly from the whole-number TPoint and TRect, so those can be passed where
 * these are expected.
 */
#pragma once

#include "platform/vcl_types.h"

namespace station {

// Places between pixels: x to the right, y downward.
struct TFloat64Point {
  double X = 0;
  double Y = 0;

  constexpr TFloat64Point() = default;
  constexpr TFloat64Point(double x, double y) : X(x), Y(y) {}
  constexpr TFloat64Point(TPoint point) : X(point.X), Y(point.Y) {}

  // Compares exactly, without a tolerance: an X of 0.1 + 0.2 differs from one of 0.3.
  constexpr bool operator==(const TFloat64Point&) const = default;
};

constexpr TFloat64Point operator+(TFloat64Point a, TFloat64Point b) {
  return {a.X + b.X, a.Y + b.Y};
}
constexpr TFloat64Point operator-(TFloat64Point a, TFloat64Point b) {
  return {a.X - b.X, a.Y - b.Y};
}
constexpr TFloat64Point operator*(TFloat64Point a, double factor) {
  return {a.X * factor, a.Y * factor};
}

struct TFloat64Rect {
  double Left = 0;
  double Top = 0;
  double Right = 0;
  double Bottom = 0;

  constexpr TFloat64Rect() = default;
  constexpr TFloat64Rect(double left, double top, double right, double bottom)
      : Left(left), Top(top), Right(right), Bottom(bottom) {}
  constexpr TFloat64Rect(const TRect& r)
      : Left(r.Left), Top(r.Top), Right(r.Right), Bottom(r.Bottom) {}

  constexpr TFloat64Point TopLeft() const { return {Left, Top}; }
  constexpr TFloat64Point BottomRight() const { return {Right, Bottom}; }
  // No width, no height or swapped edges count as empty. Written as a negation so that a NaN edge,
  // which fails every comparison, makes it empty too.
  constexpr bool IsEmpty() const { return !(Right > Left && Bottom > Top); }
  constexpr bool operator==(const TFloat64Rect&) const = default;
};

}  // namespace station
