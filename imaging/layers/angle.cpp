#include "imaging/layers/angle.h"

#include <cmath>

#include "imaging/layers/measurements.h"

namespace station {
namespace {

// At the vertex, on the side away from the opening; beside it where both arms make one line.
std::optional<TFloat64Rect> PlaceAtVertex(TPoint size, const TFloat64PointArray& points,
                                          const Viewport& viewport) {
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
  const TFloat64Point away = vertex - *edge;
  OffsetRectByPoint(label, away);
  OffsetRectByPoint(label, WayInto(viewport.Region, label));
  return ChoosePlace({{label, std::copysign(size.Y, away.Y)}}, viewport).value_or(label);
}

}  // namespace

std::optional<TZRGraphicDrawObject::Label> TZRAngleObject::MakeLabel(
    Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
    LabelFor reader) const {
  const bool for_picture = reader == LabelFor::Picture;
  if (points.size() < 3 || points[1] == points[2] ||
      (for_picture && !PtInRectTolerance(points[1], viewport.Region, 0)))
    return {};
  const auto in_image = [&](int i) { return viewport.ToMeasured(points[i]); };
  std::string text =
      AngleLabel(CalcAngle(*viewport.Measured, in_image(0), in_image(1), in_image(2)));
  const auto place = PlaceAtVertex(canvas.Measure(text, viewport.Font), points, viewport);
  if (!place) return {};
  if (!for_picture) text += "\r\n";
  return Label{text, *place};
}

}  // namespace station
