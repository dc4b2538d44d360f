#pragma once

#include <span>

#include "foundation/geometry.h"

namespace station {

// How an image is turned, mirrored and magnified: x' = x eM11 + y eM21 + eDx and
// y' = x eM12 + y eM22 + eDy.
struct TAffineMatrix {
  float eM11 = 1;
  float eM12 = 0;
  float eM21 = 0;
  float eM22 = 1;
  float eDx = 0;
  float eDy = 0;
};

// Within 0.001, and wherever it moves the image to.
bool IsIdentityMatrix(const TAffineMatrix& matrix);
// First a, then b, without translation.
TAffineMatrix MultiplyMatrix(const TAffineMatrix& a, const TAffineMatrix& b);
float MatrixDeterminant(const TAffineMatrix& matrix);
// Without translation. Throws std::domain_error on a matrix that can't be undone.
TAffineMatrix InvertMatrix(const TAffineMatrix& matrix);

TFloat64Point TransformPoint(TFloat64Point point, const TAffineMatrix& matrix);
void TransformPoints(std::span<TFloat64Point> points, const TAffineMatrix& matrix);

// Coordinates relative to a centre, with the y axis pointing up, and back. Rectangles convert their
// two corners, so that top and bottom change places.
template <typename Point>
Point PointToCenteredCoords(Point point, Point center) {
  return {point.X - center.X, center.Y - point.Y};
}
template <typename Point>
Point PointFromCenteredCoords(Point point, Point center) {
  return {point.X + center.X, center.Y - point.Y};
}
template <typename Rect, typename Point>
Rect RectToCenteredCoords(const Rect& rect, Point center) {
  return {rect.Left - center.X, center.Y - rect.Top, rect.Right - center.X, center.Y - rect.Bottom};
}
template <typename Rect, typename Point>
Rect RectFromCenteredCoords(const Rect& rect, Point center) {
  return {rect.Left + center.X, center.Y - rect.Top, rect.Right + center.X, center.Y - rect.Bottom};
}

}  // namespace station
