#include "imaging/coordinates.h"

#include <utility>

namespace station {
namespace {

TFloat64Point Apply(const AffineCoeffs& matrix, TFloat64Point point) {
  return {matrix[0][0] * point.X + matrix[0][1] * point.Y + matrix[0][2],
          matrix[1][0] * point.X + matrix[1][1] * point.Y + matrix[1][2]};
}

// How much larger a side of the frame is in the picture. One that is out of sight, or too small to
// be seen, has its places all the same.
double Enlarged(int source, int target, double scale) {
  return source > 0 && target > 0 ? double(target) / source : scale;
}

// The way of a frame that is turned by right angles, mirrored, cut and scaled.
TFloat64Point TurnAndScale(const PresentationGeometry& geometry, TPoint size, TFloat64Point point) {
  for (int i = 0; i < geometry.QuarterTurns; ++i) {
    point = {size.Y - point.Y, point.X};
    std::swap(size.X, size.Y);
  }
  if (geometry.HFlip) point.X = size.X - point.X;
  const TRect& source = geometry.Source;
  const TRect& target = geometry.Destination;
  const double across = Enlarged(source.Width(), target.Width(), geometry.ScaleX);
  const double down = Enlarged(source.Height(), target.Height(), geometry.ScaleY);
  return {target.Left + (point.X - source.Left) * across,
          target.Top + (point.Y - source.Top) * down};
}

// The geometry's matrix goes from the middle of a pixel to the middle of one.
TFloat64Point Warp(const PresentationGeometry& geometry, TFloat64Point point) {
  constexpr TFloat64Point kMiddle{0.5, 0.5};
  return Apply(geometry.Warp, point - kMiddle) + kMiddle;
}

}  // namespace

TZRSpatialCoordinator::TZRSpatialCoordinator(const PresentationGeometry& geometry, TPoint drawn,
                                             TPoint image) {
  const auto place = [&](TFloat64Point point) {
    return geometry.IsWarped ? Warp(geometry, point) : TurnAndScale(geometry, drawn, point);
  };
  const TFloat64Point origin = place({0, 0});
  const TFloat64Point column = (place({1, 0}) - origin) * (double(drawn.X) / image.X);
  const TFloat64Point row = (place({0, 1}) - origin) * (double(drawn.Y) / image.Y);
  matrix_ = {{{column.X, row.X, origin.X}, {column.Y, row.Y, origin.Y}}};
}

TFloat64Point TZRSpatialCoordinator::ImageToControl(TFloat64Point point) const {
  return Apply(matrix_, point);
}

TFloat64Point TZRSpatialCoordinator::ControlToImage(TFloat64Point point) const {
  const auto& [x, y] = matrix_;
  const double determinant = x[0] * y[1] - x[1] * y[0];
  const double across = point.X - x[2], down = point.Y - y[2];
  return {(across * y[1] - down * x[1]) / determinant, (down * x[0] - across * y[0]) / determinant};
}

}  // namespace station
