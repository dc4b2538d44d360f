#include "foundation/geometry.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace station {
namespace {

constexpr double kParallel = std::numeric_limits<std::int32_t>::max();
constexpr double kEdgeMargin = 2;  // how far beside an edge a crossing still belongs to it

std::int32_t Round(double value) {
  if (std::isnan(value)) return 0;
  constexpr double kMin = std::numeric_limits<std::int32_t>::min();
  constexpr double kMax = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::nearbyint(std::clamp(value, kMin, kMax)));
}

double Cross(TFloat64Point a, TFloat64Point b) {
  return a.X * b.Y - a.Y * b.X;
}

// Side of the line from a to b on which c lies, 1 or -1. On the line itself it is -1 before a, 1
// behind b and 0 between, so that the product for two points tells whether they enclose a place of
// the segment.
int Orientation(TFloat64Point a, TFloat64Point b, TFloat64Point c) {
  const TFloat64Point ab = b - a;
  const TFloat64Point ac = c - a;
  const double cross = Cross(ab, ac);
  if (cross != 0) return cross > 0 ? 1 : -1;
  if (ab.X * ac.X < 0 || ab.Y * ac.Y < 0) return -1;
  return SqrDistance(a, c) > SqrDistance(a, b) ? 1 : 0;
}

std::array<TFloat64Line, 4> Edges(const TFloat64Rect& rect) {
  const auto [a, b, c, d] = RectToPoints(rect);
  return {{{a, b}, {b, c}, {c, d}, {d, a}}};
}

// Calls `visit` with the ends of each edge, the closing one included.
template <typename Visit>
void VisitEdges(std::span<const TFloat64Point> polygon, Visit visit) {
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    visit(polygon[i], polygon[(i + 1) % polygon.size()]);
  }
}

}  // namespace

TPoint Float64PointToPoint(TFloat64Point point) {
  return {Round(point.X), Round(point.Y)};
}

TRect Float64RectToRect(const TFloat64Rect& rect) {
  return {Round(rect.Left), Round(rect.Top), Round(rect.Right), Round(rect.Bottom)};
}

TPointArray Float64PointsToPoints(std::span<const TFloat64Point> points) {
  TPointArray result(points.size());
  std::ranges::transform(points, result.begin(), Float64PointToPoint);
  return result;
}

TFloat64PointArray PointsToFloat64Points(std::span<const TPoint> points) {
  return {points.begin(), points.end()};
}

std::string PointToStr(TPoint point) {
  return "(X:" + std::to_string(point.X) + "; Y:" + std::to_string(point.Y) + " ) ";
}

bool SameFloat64Point(TFloat64Point a, TFloat64Point b) {
  constexpr double kEpsilon = 1e-10;
  return std::abs(a.X - b.X) < kEpsilon && std::abs(a.Y - b.Y) < kEpsilon;
}

std::array<TFloat64Point, 4> RectToPoints(const TFloat64Rect& rect) {
  return {{{rect.Left, rect.Top},
           {rect.Right, rect.Top},
           {rect.Right, rect.Bottom},
           {rect.Left, rect.Bottom}}};
}

TFloat64Rect BoundsOfFloat64Points(std::span<const TFloat64Point> points) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  TFloat64Rect bounds(kInfinity, kInfinity, -kInfinity, -kInfinity);
  for (const TFloat64Point& point : points) {
    bounds.Left = std::min(bounds.Left, point.X);
    bounds.Top = std::min(bounds.Top, point.Y);
    bounds.Right = std::max(bounds.Right, point.X);
    bounds.Bottom = std::max(bounds.Bottom, point.Y);
  }
  return bounds;
}

TPoint MidPoint(TPoint a, TPoint b) {
  return Float64PointToPoint(MidPoint(TFloat64Point(a), TFloat64Point(b)));
}

TFloat64Point MidPoint(TFloat64Point a, TFloat64Point b) {
  return (a + b) * 0.5;
}

std::optional<TFloat64Rect> IntersectRects(const TFloat64Rect& a, const TFloat64Rect& b) {
  const TFloat64Rect common(std::max(a.Left, b.Left), std::max(a.Top, b.Top),
                            std::min(a.Right, b.Right), std::min(a.Bottom, b.Bottom));
  return common.IsEmpty() ? std::nullopt : std::optional(common);
}

bool RectsIntersect(const TFloat64Rect& a, const TFloat64Rect& b) {
  return IntersectRects(a, b).has_value();
}

double SqrDistance(TFloat64Point a, TFloat64Point b) {
  return DotProduct(b - a, b - a);
}

double DistanceToRectEdge(TFloat64Point point, const TFloat64Rect& rect) {
  return std::min({std::abs(point.X - rect.Left), std::abs(point.X - rect.Right),
                   std::abs(point.Y - rect.Top), std::abs(point.Y - rect.Bottom)});
}

double LineHitDistance(TFloat64Point a, TFloat64Point b, TFloat64Point point) {
  const double length = SqrDistance(a, b);
  const double along =
      length == 0 ? 0 : std::clamp(DotProduct(point - a, b - a) / length, 0.0, 1.0);
  return VectorLength(point - (a + (b - a) * along));
}

double DotProduct(TFloat64Point a, TFloat64Point b) {
  return a.X * b.X + a.Y * b.Y;
}

double VectorLength(TFloat64Point vector) {
  return std::hypot(vector.X, vector.Y);
}

double CosAngle2D(TFloat64Point a, TFloat64Point b) {
  const double lengths = VectorLength(a) * VectorLength(b);
  return lengths == 0 ? 0 : DotProduct(a, b) / lengths;
}

double AngleBetweenLines(TFloat64Point a1, TFloat64Point a2, TFloat64Point b1, TFloat64Point b2) {
  // Rounding can leave the range of the arc cosine.
  return std::acos(std::clamp(CosAngle2D(a2 - a1, b2 - b1), -1.0, 1.0));
}

bool SegmentsIntersect(const TFloat64Line& a, const TFloat64Line& b) {
  return Orientation(a.Pt1, a.Pt2, b.Pt1) * Orientation(a.Pt1, a.Pt2, b.Pt2) <= 0 &&
         Orientation(b.Pt1, b.Pt2, a.Pt1) * Orientation(b.Pt1, b.Pt2, a.Pt2) <= 0;
}

bool LineIntersectsRect(const TFloat64Rect& rect, const TFloat64Line& line) {
  TFloat64Rect normal = rect;
  NormalizeRect(normal);
  return PtInRectTolerance(line.Pt1, normal, 0) ||
         std::ranges::any_of(Edges(normal), [&](const TFloat64Line& edge) {
           return SegmentsIntersect(line, edge);
         });
}

LineCrossing LineIntersection(const TFloat64Line& a, const TFloat64Line& b) {
  const TFloat64Point along_a = a.Pt2 - a.Pt1;
  const TFloat64Point along_b = b.Pt2 - b.Pt1;
  const double cross = Cross(along_a, along_b);
  if (cross == 0) return {{kParallel, kParallel}, false};
  // Places on both segments, from 0 at Pt1 to 1 at Pt2.
  const double on_a = Cross(b.Pt1 - a.Pt1, along_b) / cross;
  const double on_b = Cross(b.Pt1 - a.Pt1, along_a) / cross;
  const auto within = [](double place) { return place > -1e-10 && place < 1 + 1e-10; };
  return {a.Pt1 + along_a * on_a, within(on_a) && within(on_b)};
}

std::optional<TFloat64Point> LineRectIntersection(const TFloat64Rect& rect,
                                                  const TFloat64Line& line) {
  std::optional<TFloat64Point> nearest;
  for (const TFloat64Line& edge : Edges(rect)) {
    const TFloat64Point point = LineIntersection(edge, line).Point;
    if (PtInRectTolerance(point, rect, kEdgeMargin) &&
        (!nearest || SqrDistance(point, line.Pt2) < SqrDistance(*nearest, line.Pt2))) {
      nearest = point;
    }
  }
  return nearest;
}

std::optional<TFloat64Point> RayExitPointOfRect(const TFloat64Rect& rect, const TFloat64Line& ray) {
  constexpr double kLeastSqrDistance = 5;
  std::optional<TFloat64Point> farthest;
  for (const TFloat64Line& edge : Edges(rect)) {
    const TFloat64Point point = LineIntersection(edge, ray).Point;
    const double distance = SqrDistance(point, ray.Pt1);
    if (PtInRectTolerance(point, rect, kEdgeMargin) && distance >= kLeastSqrDistance &&
        DotProduct(point - ray.Pt1, ray.Pt2 - ray.Pt1) > 0 &&
        (!farthest || distance > SqrDistance(*farthest, ray.Pt1))) {
      farthest = point;
    }
  }
  return farthest;
}

bool LineCloseToLine(const TFloat64Line& line, const TFloat64Line& reference, double tolerance) {
  const TFloat64Point along = reference.Pt2 - reference.Pt1;
  const auto near = [&](TFloat64Point end, TFloat64Point reference_end) {
    if (along.X != 0) {
      reference_end = {end.X, reference.Pt1.Y + (end.X - reference.Pt1.X) * along.Y / along.X};
    }
    return VectorLength(end - reference_end) < tolerance;
  };
  return near(line.Pt1, reference.Pt1) && near(line.Pt2, reference.Pt2);
}

bool PtInRectTolerance(TFloat64Point point, const TFloat64Rect& rect, double margin) {
  return point.X >= rect.Left - margin && point.X <= rect.Right + margin &&
         point.Y >= rect.Top - margin && point.Y <= rect.Bottom + margin;
}

bool PtNearLine(TFloat64Point point, const TFloat64Line& segment, double tolerance) {
  const TFloat64Point along = segment.Pt2 - segment.Pt1;
  const double length = VectorLength(along);
  return length > 0 && std::abs(Cross(along, point - segment.Pt1)) / length < tolerance;
}

bool PtNearSegment(TFloat64Point point, TFloat64Point a, TFloat64Point b, double tolerance) {
  TFloat64Rect box(a.X, a.Y, b.X, b.Y);
  NormalizeRect(box);
  return PtInRectTolerance(point, box, tolerance) && PtNearLine(point, {a, b}, tolerance);
}

bool PtInPolygon(std::span<const TFloat64Point> polygon, TFloat64Point point) {
  bool inside = false;
  VisitEdges(polygon, [&](TFloat64Point a, TFloat64Point b) {
    if ((a.Y <= point.Y) != (b.Y <= point.Y) &&
        point.X < a.X + (point.Y - a.Y) * (b.X - a.X) / (b.Y - a.Y)) {
      inside = !inside;
    }
  });
  return inside;
}

bool PtOnPolygonEdge(std::span<const TFloat64Point> polygon, TFloat64Point point,
                     double tolerance) {
  bool on_edge = false;
  VisitEdges(polygon, [&](TFloat64Point a, TFloat64Point b) {
    on_edge = on_edge || LineHitDistance(a, b, point) <= tolerance;
  });
  return on_edge;
}

double PolygonArea(std::span<const TFloat64Point> polygon) {
  double twice = 0;
  VisitEdges(polygon, [&](TFloat64Point a, TFloat64Point b) { twice += Cross(a, b); });
  return std::abs(twice) / 2;
}

double PolylineLength(std::span<const TFloat64Point> points) {
  double length = 0;
  for (std::size_t i = 1; i < points.size(); ++i) length += VectorLength(points[i] - points[i - 1]);
  return length;
}

std::optional<Circle> CircleFromThreePoints(TFloat64Point a, TFloat64Point b, TFloat64Point c) {
  // The centre lies on the perpendicular bisectors of ab and bc.
  const TFloat64Point across_ab{a.Y - b.Y, b.X - a.X};
  const TFloat64Point across_bc{b.Y - c.Y, c.X - b.X};
  const double cross = Cross(across_ab, across_bc);
  if (std::abs(cross) < 1e-12) return std::nullopt;
  const TFloat64Point middle = MidPoint(a, b);
  const TFloat64Point center =
      middle + across_ab * (Cross(MidPoint(b, c) - middle, across_bc) / cross);
  return Circle{center, VectorLength(center - a)};
}

double DotProduct3D(const Float64Triple& a, const Float64Triple& b) {
  return a.X * b.X + a.Y * b.Y + a.Z * b.Z;
}

double VectorLength3D(const Float64Triple& vector) {
  return std::hypot(vector.X, vector.Y, vector.Z);
}

double CosAngle3D(const Float64Triple& a, const Float64Triple& b) {
  const double lengths = VectorLength3D(a) * VectorLength3D(b);
  return lengths == 0 ? 0 : DotProduct3D(a, b) / lengths;
}

double ProjectionLength3D(const Float64Triple& vector, const Float64Triple& direction) {
  const double length = VectorLength3D(direction);
  return length == 0 ? 0 : DotProduct3D(vector, direction) / length;
}

}  // namespace station
