#include "imaging/layers/points.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

#include "imaging/layers/measurements.h"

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
                 {.Color = stroke.Color, .Width = stroke.Width, .Filled = true});
}

TZRHitInfo TZRPointObject::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                    TFloat64Point at) const {
  return VectorLength(at - points[0]) < viewport.Reach() ? kOnOutline : TZRHitInfo();
}

TZRCustomLayer::SelectionMarks TZRPointObject::Marks(const TFloat64PointArray& points) const {
  return {{}, {{points[0], {Grip::kAllPoints}}}};
}

// Other viewers end the line at its second point, which therefore goes to the edge of the image. In
// fractions of the displayed area it couldn't be moved from there.
void TZRPlumblineObject::Complete(const Viewport& viewport) {
  const TFloat64PointArray points = Points(viewport);
  if (points.size() < 2 || CountsInDisplayUnits()) return;
  if (!viewport.Measured || !viewport.Measured->Frame) return;
  const ImageFrame& frame = *viewport.Measured->Frame;
  const TFloat64Point start = viewport.ToMeasured(points[0]);
  const TFloat64Point way = viewport.ToMeasured(points[1]) - start;
  const auto steps_to_edge = [](double from, double step, double size) {
    if (step == 0) return std::numeric_limits<double>::infinity();
    return ((step > 0 ? size : 0) - from) / step;
  };
  const double steps = std::min(steps_to_edge(start.X, way.X, frame.Columns),
                                steps_to_edge(start.Y, way.Y, frame.Rows));
  const bool is_in_image =
      PtInRectTolerance(start, {0, 0, double(frame.Columns), double(frame.Rows)}, 0);
  if (!is_in_image || steps <= 0 || !std::isfinite(steps)) return;
  SetPoints(viewport,
            {points[0], viewport.ToPicture(start + way * steps, /*display_units=*/false)});
}

std::vector<TFloat64Line> TZRPlumblineObject::Segments(const Viewport& viewport) const {
  const TFloat64PointArray points = Points(viewport);
  const auto end = EndOf(points, viewport);
  if (!end) return {};
  return {{points[0], *end}};
}

void TZRPlumblineObject::DrawShape(Canvas& canvas, const Viewport& viewport,
                                   const TFloat64PointArray& points, const Stroke& stroke) const {
  const auto end = EndOf(points, viewport);
  if (!end) return;
  canvas.Polyline(std::array{points[0], *end}, {.Color = stroke.Color, .Width = stroke.Width});
  // One head at the end, and a flat one behind it that points back. There must be room for both.
  constexpr double kBothHeads = 15, kHead = 9, kFlatHead = 4, kHalfWidth = 5;
  const double length = VectorLength(*end - points[0]);
  if (length <= kBothHeads * viewport.ZoomFactor) return;
  const TFloat64Point back = (points[0] - *end) * (viewport.ZoomFactor / length);
  const TFloat64Point across{-back.Y, back.X};
  const auto draw_head = [&](double tip, double base) {
    const TFloat64Point middle = *end + back * base;
    canvas.Polyline(
        std::array{*end + back * tip, middle + across * kHalfWidth, middle - across * kHalfWidth},
        {.Color = stroke.Color, .Width = 1, .Filled = true});
  };
  draw_head(0, kHead);
  draw_head(kBothHeads, kBothHeads - kFlatHead);
}

TZRHitInfo TZRPlumblineObject::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                        TFloat64Point at) const {
  const auto end = EndOf(points, viewport);
  if (!end || !PtNearSegment(at, points[0], *end, viewport.Reach())) return {};
  return kOnOutline;
}

}  // namespace station
