#include "imaging/layers/points.h"

namespace station {
namespace {

// Where a plumb line ends in the picture.
std::optional<TFloat64Point> EndOf(const TFloat64PointArray& points, const Viewport& viewport) {
  if (points.size() < 2 || points[0] == points[1]) return {};
  constexpr double kMargin = 3;
  TFloat64Rect inside = viewport.Region;
  if (inside.Right - inside.Left > 2 * kMargin && inside.Bottom - inside.Top > 2 * kMargin) {
    inside = {inside.Left + kMargin, inside.Top + kMargin, inside.Right - kMargin,
              inside.Bottom - kMargin};
  }
  return RayExitPointOfRect(inside, {points[0], points[1]});
}

}  // namespace

void TZRPointObject::DrawShape(Canvas& canvas, const Viewport&, const TFloat64PointArray& points,
                               const Stroke& stroke) const {
  if (points.empty()) return;
  constexpr double kRadius = 2;
  canvas.Ellipse({points[0], {kRadius, 0}, {0, kRadius}},
                 {.Color = stroke.Color, .Width = 1, .Filled = true});
}

TZRHitInfo TZRPointObject::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                    TFloat64Point at) const {
  return VectorLength(at - points[0]) < viewport.Reach() ? kOnOutline : TZRHitInfo();
}

TZRCustomLayer::SelectionMarks TZRPointObject::Marks(const TFloat64PointArray& points) const {
  return {{}, {{points[0], {Grip::kAllPoints}}}};
}

void TZRPlumblineObject::DrawShape(Canvas& canvas, const Viewport& viewport,
                                   const TFloat64PointArray& points, const Stroke& stroke) const {
  constexpr double kHead = 10;
  if (const auto end = EndOf(points, viewport)) {
    canvas.Arrow(points[0], *end, kHead, {.Color = stroke.Color});
  }
}

TZRHitInfo TZRPlumblineObject::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                        TFloat64Point at) const {
  const auto end = EndOf(points, viewport);
  if (!end || !PtNearSegment(at, points[0], *end, viewport.Reach())) return {};
  return kOnOutline;
}

}  // namespace station
