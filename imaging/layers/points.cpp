#include "imaging/layers/points.h"

namespace station {

void TZRPointObject::DrawShape(Canvas& canvas, const Viewport&, const TFloat64PointArray& points,
                               const Stroke& stroke) const {
  if (points.empty()) return;
  constexpr double kRadius = 2;
  canvas.Ellipse({points[0], {kRadius, 0}, {0, kRadius}},
                 {.Color = stroke.Color, .Width = 1, .Filled = true});
}

void TZRPlumblineObject::DrawShape(Canvas& canvas, const Viewport& viewport,
                                   const TFloat64PointArray& points, const Stroke& stroke) const {
  if (points.size() < 2 || points[0] == points[1]) return;
  constexpr double kMargin = 3;
  TFloat64Rect inside = viewport.Region;
  if (inside.Right - inside.Left > 2 * kMargin && inside.Bottom - inside.Top > 2 * kMargin) {
    inside = {inside.Left + kMargin, inside.Top + kMargin, inside.Right - kMargin,
              inside.Bottom - kMargin};
  }
  const auto edge = RayExitPointOfRect(inside, {points[0], points[1]});
  if (!edge) return;
  constexpr double kHead = 10;
  canvas.Arrow(points[0], *edge, kHead, {.Color = stroke.Color});
}

}  // namespace station
