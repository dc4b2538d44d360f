#include "imaging/layers/shutters.h"

#include <algorithm>
#include <cmath>

#include "dicomlib/pstate/shutters.h"

// Shutters name the last pixels that are seen, from 1: a shape reaches to their outer edges.

namespace station {
namespace {

using quennic::Shutter;
using quennic::Shutters;

// Rounds halves upward, so that a shape keeps its size when it is moved.
std::int32_t Whole(double value) {
  constexpr double kFarthest = 1e9;
  if (std::isnan(value)) return 0;
  return static_cast<std::int32_t>(std::floor(std::clamp(value, -kFarthest, kFarthest) + 0.5));
}

// Some devices write a shape without a size. It isn't meant to hide the whole image.
bool HasSize(Shutter kind, const Shutters& shutters) {
  if (kind == Shutter::Circular) return shutters.radius() > 0;
  if (kind == Shutter::Rectangular) {
    const auto& [left, right, upper, lower] = shutters.edges();
    return left != right && upper != lower;
  }
  TFloat64PointArray points;
  for (const auto& [x, y] : shutters.vertices()) points.emplace_back(x, y);
  return PolygonArea(points) > 0;
}

bool IsAskew(const TFloat64PointArray& corners) {
  constexpr double kAskew = 0.005;  // of its length
  const TFloat64Point side = corners[1] - corners[0];
  return std::min(std::abs(side.X), std::abs(side.Y)) > kAskew * VectorLength(side);
}

}  // namespace

std::shared_ptr<Shutters> TZRBaseShutter::Stored() const {
  auto shutters = shutters_.lock();
  return shutters && shutters->haveShutter(kind_) ? shutters : nullptr;
}

void TZRBaseShutter::Draw(Canvas& canvas, const Viewport& viewport) const {
  if (const auto shutters = Stored()) {
    const std::uint16_t gray = shutters->presentation_value;
    Cover(canvas, Points(viewport), viewport.PictureRatio,
          viewport.ColorOfGray(viewport.InvertOverlays ? ~gray : gray));
  }
}

void TZRBaseShutter::Delete() {
  if (const auto shutters = Stored()) shutters->removeShutter(kind_);
}

void TZRBaseShutter::Cover(Canvas& canvas, const TFloat64PointArray& points, double,
                           std::uint32_t color) const {
  canvas.CoverOutside(points, color);
}

bool TZRBaseShutter::IsOpenAt(const TFloat64PointArray& points, TFloat64Point at) const {
  return PtInPolygon(points, at);
}

bool TZRBaseShutter::IsOnOutline(const TFloat64PointArray& points, TFloat64Point at,
                                 double tolerance) const {
  return PtOnPolygonEdge(points, at, tolerance);
}

TFloat64PointArray TZRBaseShutter::Points(const Viewport& viewport) const {
  const auto shutters = Stored();
  if (!shutters) return {};
  TFloat64PointArray points = Read(*shutters);
  for (TFloat64Point& point : points) point = viewport.ToPicture(point, /*display_units=*/false);
  return points;
}

void TZRBaseShutter::SetPoints(const Viewport& viewport, const TFloat64PointArray& points) {
  const auto shutters = Stored();
  if (!shutters) return;
  TFloat64PointArray stored = points;
  for (TFloat64Point& point : stored) point = viewport.ToStored(point, /*display_units=*/false);
  Write(stored, *shutters);
}

TZRHitInfo TZRBaseShutter::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                    TFloat64Point at) const {
  if (IsOnOutline(points, at, viewport.Reach())) return kOnOutline;
  if (IsOpenAt(points, at)) return {};
  return {hkHitInside, DistanceToRectEdge(at, Frame(points)), {Grip::kAllPoints}};
}

TFloat64PointArray TZRRectShutter::Read(const Shutters& shutters) const {
  const auto& [left, right, upper, lower] = shutters.edges();
  const auto corners = RectToPoints(TFloat64Rect(left - 1.0, upper - 1.0, right, lower));
  return {corners.begin(), corners.end()};
}

// A little stays open, by which a shape that was squeezed can be stretched again.
void TZRRectShutter::Write(const TFloat64PointArray& points, Shutters& shutters) const {
  const TFloat64Rect edges = BoundsOfFloat64Points(points);
  const std::int32_t left = Whole(edges.Left) + 1, upper = Whole(edges.Top) + 1;
  shutters.setRectShutter({left, std::max(Whole(edges.Right), left + 1), upper,
                           std::max(Whole(edges.Bottom), upper + 1)});
}

void TZRRectShutter::Stretch(TFloat64PointArray& points, const TFloat64Rect& frame) const {
  if (!IsAskew(points)) return TZRBaseShutter::Stretch(points, frame);
  const TFloat64Point way =
      MidPoint(frame.TopLeft(), frame.BottomRight()) - MidPoint(points[0], points[2]);
  for (TFloat64Point& point : points) point = point + way;
}

TFloat64PointArray TZRCircleShutter::Read(const Shutters& shutters) const {
  const TFloat64Point center{shutters.center().x - 0.5, shutters.center().y - 0.5};
  return {center, {center.X + shutters.radius() + 0.5, center.Y}};
}

void TZRCircleShutter::Write(const TFloat64PointArray& points, Shutters& shutters) const {
  shutters.setCircularShutter({Whole(points[0].X + 0.5), Whole(points[0].Y + 0.5)},
                              std::max(Whole(VectorLength(points[1] - points[0]) - 0.5), 1));
}

void TZRCircleShutter::Cover(Canvas& canvas, const TFloat64PointArray& points, double pixel_ratio,
                             std::uint32_t color) const {
  const TFloat64Point way = points[1] - points[0];
  const double radius = std::hypot(way.X, way.Y * pixel_ratio);
  canvas.CoverOutside(Oval{points[0], {radius, 0}, {0, radius / pixel_ratio}}, color);
}

bool TZRCircleShutter::IsOpenAt(const TFloat64PointArray& points, TFloat64Point at) const {
  return VectorLength(at - points[0]) <= VectorLength(points[1] - points[0]);
}

// Only from without: what it shows belongs to the image.
bool TZRCircleShutter::IsOnOutline(const TFloat64PointArray& points, TFloat64Point at,
                                   double tolerance) const {
  const double distance = VectorLength(at - points[0]) - VectorLength(points[1] - points[0]);
  return distance >= 0 && distance <= tolerance;
}

TFloat64Rect TZRCircleShutter::Frame(const TFloat64PointArray& points) const {
  const double radius = VectorLength(points[1] - points[0]);
  return {points[0].X - radius, points[0].Y - radius, points[0].X + radius, points[0].Y + radius};
}

// Fits the smaller side. The radius counts columns of the image, however that is turned.
void TZRCircleShutter::Stretch(TFloat64PointArray& points, const TFloat64Rect& frame) const {
  const double radius = std::min(frame.Right - frame.Left, frame.Bottom - frame.Top) / 2;
  const TFloat64Point center = MidPoint(frame.TopLeft(), frame.BottomRight());
  const TFloat64Point way = points[1] - points[0];
  points = {center, center + way * (radius / VectorLength(way))};
}

// Some stations add another first vertex with each edit.
TFloat64PointArray TZRPolyShutter::Read(const Shutters& shutters) const {
  std::vector<Shutters::Point> vertices = shutters.vertices();
  vertices.erase(std::unique(vertices.begin(), vertices.end()), vertices.end());
  if (vertices.size() > 1 && vertices.front() == vertices.back()) vertices.pop_back();
  TFloat64PointArray points;
  for (const auto& [x, y] : vertices) points.emplace_back(x, y);
  const TFloat64Rect bounds = BoundsOfFloat64Points(points);
  const TFloat64Point middle = MidPoint(bounds.TopLeft(), bounds.BottomRight());
  for (TFloat64Point& point : points) {
    if (point.X < middle.X) --point.X;
    if (point.Y < middle.Y) --point.Y;
  }
  return points;
}

void TZRPolyShutter::Write(const TFloat64PointArray& points, Shutters& shutters) const {
  const TFloat64Rect bounds = BoundsOfFloat64Points(points);
  const TFloat64Point middle = MidPoint(bounds.TopLeft(), bounds.BottomRight());
  std::vector<Shutters::Point> vertices;
  for (const TFloat64Point& point : points) {
    vertices.push_back(
        {Whole(point.X) + (point.X < middle.X), Whole(point.Y) + (point.Y < middle.Y)});
  }
  shutters.setPolyShutterOrigin(vertices.front());
  for (std::size_t i = 1; i < vertices.size(); ++i) shutters.addPolyShutterVertex(vertices[i]);
  shutters.addPolyShutterVertex(vertices.front());
}

Layers MakeShutters(const std::shared_ptr<Shutters>& shutters) {
  Layers layers;
  const auto add = [&]<class Kind>(Shutter kind, std::type_identity<Kind>) {
    if (!shutters->haveShutter(kind) || !HasSize(kind, *shutters)) return;
    layers.push_back(std::make_unique<Kind>(kind, shutters));
  };
  add(Shutter::Rectangular, std::type_identity<TZRRectShutter>());
  add(Shutter::Circular, std::type_identity<TZRCircleShutter>());
  add(Shutter::Polygonal, std::type_identity<TZRPolyShutter>());
  return layers;
}

}  // namespace station
