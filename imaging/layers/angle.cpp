#include "imaging/layers/angle.h"

#include <algorithm>

#include "imaging/layers/measurements.h"

namespace station {
namespace {

// At the vertex, on the side away from the opening; beside it where both arms make one line.
std::optional<TFloat64Rect> PlaceAtVertex(TPoint size, const TFloat64PointArray& points,
                                          const TFloat64Rect& room) {
  const TFloat64Point vertex = points[1];
  TFloat64Rect label(0, 0, size.X, size.Y);
  CenterRectAt(label, vertex);
  const auto first = LineRectIntersection(label, {vertex, points[0]});
  const auto second = LineRectIntersection(label, {vertex, points[2]});
  if (!first || !second) return {};
  TFloat64Point opening = MidPoint(*first, *second) - vertex;
  if (VectorLength(opening) < 1) {
    const TFloat64Point arm = *first - vertex;
    opening = {-arm.Y, arm.X};
  }
  const auto edge = LineRectIntersection(label, {vertex, vertex + opening});
  if (!edge) return {};
  OffsetRectByPoint(label, vertex - *edge);
  OffsetRectByPoint(
      label, TFloat64Point(
                 std::max(0.0, room.Left - label.Left) - std::max(0.0, label.Right - room.Right),
                 std::max(0.0, room.Top - label.Top) - std::max(0.0, label.Bottom - room.Bottom)));
  return label;
}

}  // namespace

void TZRAngleObject::DrawShape(Canvas& canvas, const Viewport&, const TFloat64PointArray& points,
                               const Stroke& stroke) const {
  canvas.Polyline(points, stroke);
}

void TZRAngleObject::DrawAnnotation(Canvas& canvas, const Viewport& viewport,
                                    const TFloat64PointArray& points, std::uint32_t color) const {
  if (points.size() < 3 || points[1] == points[2] ||
      !PtInRectTolerance(points[1], viewport.Region, 0))
    return;
  const auto in_image = [&](int i) { return viewport.Coordinator.ControlToImage(points[i]); };
  const std::string label =
      AngleLabel(CalcAngle(*viewport.Measured, in_image(0), in_image(1), in_image(2)));
  const TPoint size = canvas.Measure(label, viewport.Font);
  if (const auto place = PlaceAtVertex(size, points, viewport.Region)) {
    canvas.Text(label, place->TopLeft(), TextAlignment::Center, viewport.Font, color);
  }
}

}  // namespace station
