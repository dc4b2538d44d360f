/*
 * Arithmetic on 2x2 matrices with a shift, for points taken as row vectors. The product and the
 * inverse leave eDx and eDy at their default 0, so only the point functions move anything.
 * InvertMatrix divides by what MatrixDeterminant gives, and TransformPoints overwrites its points
 * one by one through TransformPoint.
 */
#include "foundation/affine.h"

#include <cmath>
#include <stdexcept>

namespace station {

bool IsIdentityMatrix(const TAffineMatrix& matrix) {
  const auto near = [](float a, float b) { return std::abs(a - b) < 0.001f; };
  return near(matrix.eM11, 1) && near(matrix.eM12, 0) && near(matrix.eM21, 0) &&
         near(matrix.eM22, 1);
}

TAffineMatrix MultiplyMatrix(const TAffineMatrix& a, const TAffineMatrix& b) {
  return {.eM11 = a.eM11 * b.eM11 + a.eM12 * b.eM21,
          .eM12 = a.eM11 * b.eM12 + a.eM12 * b.eM22,
          .eM21 = a.eM21 * b.eM11 + a.eM22 * b.eM21,
          .eM22 = a.eM21 * b.eM12 + a.eM22 * b.eM22};
}

float MatrixDeterminant(const TAffineMatrix& matrix) {
  return matrix.eM11 * matrix.eM22 - matrix.eM12 * matrix.eM21;
}

TAffineMatrix InvertMatrix(const TAffineMatrix& matrix) {
  const float determinant = MatrixDeterminant(matrix);
  // Only an exact 0 is refused: a scale of 0.001 both ways has determinant 0.000001 and still
  // inverts, to a scale of 1000.
  if (determinant == 0) throw std::domain_error("A matrix with determinant 0 has no inverse");
  return {.eM11 = matrix.eM22 / determinant,
          .eM12 = -matrix.eM12 / determinant,
          .eM21 = -matrix.eM21 / determinant,
          .eM22 = matrix.eM11 / determinant};
}

// With eM11 = 0, eM12 = 1, eM21 = -1, eM22 = 0 and no shift, (1, 0) becomes (0, 1).
TFloat64Point TransformPoint(TFloat64Point point, const TAffineMatrix& matrix) {
  return {point.X * matrix.eM11 + point.Y * matrix.eM21 + matrix.eDx,
          point.X * matrix.eM12 + point.Y * matrix.eM22 + matrix.eDy};
}

void TransformPoints(std::span<TFloat64Point> points, const TAffineMatrix& matrix) {
  for (TFloat64Point& point : points) point = TransformPoint(point, matrix);
}

}  // namespace station
