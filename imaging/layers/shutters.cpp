#include "imaging/layers/shutters.h"

#include "dicomlib/pstate/shutters.h"

// Shutters name the last pixels that are seen, from 1: a shape reaches to their outer edges.

namespace station {

std::uint32_t TZRBaseShutter::ShutterColor() const {
  return Bitmap::FromGray(Stored().presentation_value >> 8);
}

void TZRRectShutter::Draw(Canvas& canvas, const Viewport& viewport) const {
  const auto& [left, right, upper, lower] = Stored().edges();
  std::array<TFloat64Point, 4> corners =
      RectToPoints(TFloat64Rect(left - 1.0, upper - 1.0, right, lower));
  for (TFloat64Point& corner : corners) corner = viewport.ToPicture(corner, false);
  canvas.CoverOutside(corners, ShutterColor());
}

void TZRCircleShutter::Draw(Canvas& canvas, const Viewport& viewport) const {
  const TFloat64Point stored{Stored().center().x - 0.5, Stored().center().y - 0.5};
  const TFloat64Point center = viewport.ToPicture(stored, false);
  const TFloat64Point edge =
      viewport.ToPicture({stored.X + Stored().radius() + 0.5, stored.Y}, false);
  const double radius = VectorLength(edge - center);
  canvas.CoverOutside(Oval{center, {radius, 0}, {0, radius}}, ShutterColor());
}

void TZRPolyShutter::Draw(Canvas& canvas, const Viewport& viewport) const {
  TFloat64PointArray points;
  for (const auto& [x, y] : Stored().vertices()) points.emplace_back(x, y);
  const TFloat64Rect bounds = BoundsOfFloat64Points(points);
  const TFloat64Point middle = MidPoint(bounds.TopLeft(), bounds.BottomRight());
  for (TFloat64Point& point : points) {
    if (point.X < middle.X) --point.X;
    if (point.Y < middle.Y) --point.Y;
    point = viewport.ToPicture(point, false);
  }
  canvas.CoverOutside(points, ShutterColor());
}

Layers MakeShutters(const std::shared_ptr<const quennic::Shutters>& shutters) {
  using quennic::Shutter;
  Layers layers;
  if (shutters->haveShutter(Shutter::Rectangular))
    layers.push_back(std::make_unique<TZRRectShutter>(shutters));
  if (shutters->haveShutter(Shutter::Circular))
    layers.push_back(std::make_unique<TZRCircleShutter>(shutters));
  if (shutters->haveShutter(Shutter::Polygonal))
    layers.push_back(std::make_unique<TZRPolyShutter>(shutters));
  return layers;
}

}  // namespace station
