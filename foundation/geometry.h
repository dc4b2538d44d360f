#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/float64_point.h"

namespace station {

// Plane geometry for images and the display: x to the right, y downward. All functions reckon with
// doubles and take whole pixels as they are; the way back is rounding, with halves to the even
// neighbour.

struct TLine {
  TPoint Pt1;
  TPoint Pt2;
};

struct TFloat64Line {
  TFloat64Point Pt1;
  TFloat64Point Pt2;

  constexpr TFloat64Line() = default;
  constexpr TFloat64Line(TFloat64Point pt1, TFloat64Point pt2) : Pt1(pt1), Pt2(pt2) {}
  constexpr TFloat64Line(const TLine& line) : Pt1(line.Pt1), Pt2(line.Pt2) {}
};

using TPointArray = std::vector<TPoint>;
using TFloat64PointArray = std::vector<TFloat64Point>;

// Coordinates from files may be anything: those beyond 32 bits end at the largest whole number, and
// what is no number becomes 0.
TPoint Float64PointToPoint(TFloat64Point point);
TRect Float64RectToRect(const TFloat64Rect& rect);
TPointArray Float64PointsToPoints(std::span<const TFloat64Point> points);
TFloat64PointArray PointsToFloat64Points(std::span<const TPoint> points);

// "(X:3; Y:4 ) ", for the log.
std::string PointToStr(TPoint point);

// Swaps sides until left is not greater than right and top not greater than bottom.
template <typename Rect>
void NormalizeRect(Rect& rect) {
  if (rect.Left > rect.Right) std::swap(rect.Left, rect.Right);
  if (rect.Top > rect.Bottom) std::swap(rect.Top, rect.Bottom);
}

// Each coordinate within 1e-10.
bool SameFloat64Point(TFloat64Point a, TFloat64Point b);

// Corners from the top left, clockwise.
std::array<TFloat64Point, 4> RectToPoints(const TFloat64Rect& rect);
// From +infinity to -infinity without points.
TFloat64Rect BoundsOfFloat64Points(std::span<const TFloat64Point> points);

TPoint MidPoint(TPoint a, TPoint b);
TFloat64Point MidPoint(TFloat64Point a, TFloat64Point b);
template <typename Rect, typename Point>
void OffsetRectByPoint(Rect& rect, Point offset) {
  rect = {rect.Left + offset.X, rect.Top + offset.Y, rect.Right + offset.X, rect.Bottom + offset.Y};
}
// Moves the rectangle until its middle lies on the point.
template <typename Rect, typename Point>
void CenterRectAt(Rect& rect, Point point) {
  const Point middle = MidPoint(Point{rect.Left, rect.Top}, Point{rect.Right, rect.Bottom});
  OffsetRectByPoint(rect, Point{point.X - middle.X, point.Y - middle.Y});
}

bool RectsIntersect(const TFloat64Rect& a, const TFloat64Rect& b);
// Nothing when they have no area in common.
std::optional<TFloat64Rect> IntersectRects(const TFloat64Rect& a, const TFloat64Rect& b);

double SqrDistance(TFloat64Point a, TFloat64Point b);
// To the nearest of the four edge lines, along one axis.
double DistanceToRectEdge(TFloat64Point point, const TFloat64Rect& rect);
// To the nearest point of the segment.
double LineHitDistance(TFloat64Point a, TFloat64Point b, TFloat64Point point);

double DotProduct(TFloat64Point a, TFloat64Point b);
double VectorLength(TFloat64Point vector);
// 0 when one of them has no length.
double CosAngle2D(TFloat64Point a, TFloat64Point b);
// In radians from 0 to pi, between the directions a1 to a2 and b1 to b2.
double AngleBetweenLines(TFloat64Point a1, TFloat64Point a2, TFloat64Point b1, TFloat64Point b2);

// Touching and overlapping segments intersect too.
bool SegmentsIntersect(const TFloat64Line& a, const TFloat64Line& b);
// Inside counts.
bool LineIntersectsRect(const TFloat64Rect& rect, const TFloat64Line& line);

struct LineCrossing {
  TFloat64Point Point;
  bool WithinSegments;
};
// Where two lines cross that go on beyond their segments. Parallel lines cross at
// (2147483647, 2147483647).
LineCrossing LineIntersection(const TFloat64Line& a, const TFloat64Line& b);
// Where the line, which goes on beyond its segment, crosses an edge of the rectangle: of two
// places the one nearer to Pt2.
std::optional<TFloat64Point> LineRectIntersection(const TFloat64Rect& rect,
                                                  const TFloat64Line& line);
// Where a ray from Pt1 through Pt2 leaves the rectangle; nothing when that is right at Pt1.
std::optional<TFloat64Point> RayExitPointOfRect(const TFloat64Rect& rect, const TFloat64Line& ray);
// Whether both ends lie near the line that `reference` is part of, each at its own x.
bool LineCloseToLine(const TFloat64Line& line, const TFloat64Line& reference, double tolerance);

// All borders included.
bool PtInRectTolerance(TFloat64Point point, const TFloat64Rect& rect, double margin);
// Near the line through the segment; and there also within its bounding box, grown alike.
bool PtNearLine(TFloat64Point point, const TFloat64Line& segment, double tolerance);
bool PtNearSegment(TFloat64Point point, TFloat64Point a, TFloat64Point b, double tolerance);

// Polygons close themselves. Of a point on an edge, left and top are inside, right and bottom not.
bool PtInPolygon(std::span<const TFloat64Point> polygon, TFloat64Point point);
bool PtOnPolygonEdge(std::span<const TFloat64Point> polygon, TFloat64Point point, double tolerance);
double PolygonArea(std::span<const TFloat64Point> polygon);
double PolylineLength(std::span<const TFloat64Point> points);

struct Circle {
  TFloat64Point Center;
  double Radius;
};
// Nothing when the points lie on one line.
std::optional<Circle> CircleFromThreePoints(TFloat64Point a, TFloat64Point b, TFloat64Point c);

// A direction or place in the patient.
struct Float64Triple {
  double X = 0;
  double Y = 0;
  double Z = 0;

  constexpr bool IsZero() const { return X == 0 && Y == 0 && Z == 0; }
  constexpr bool operator==(const Float64Triple&) const = default;
};
constexpr Float64Triple operator+(const Float64Triple& a, const Float64Triple& b) {
  return {a.X + b.X, a.Y + b.Y, a.Z + b.Z};
}
constexpr Float64Triple operator-(const Float64Triple& a, const Float64Triple& b) {
  return {a.X - b.X, a.Y - b.Y, a.Z - b.Z};
}
constexpr Float64Triple operator*(const Float64Triple& a, double factor) {
  return {a.X * factor, a.Y * factor, a.Z * factor};
}
// At right angles to both.
constexpr Float64Triple CrossProduct3D(const Float64Triple& a, const Float64Triple& b) {
  return {a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
}
double DotProduct3D(const Float64Triple& a, const Float64Triple& b);
double VectorLength3D(const Float64Triple& vector);
// Both are 0 when a vector has no length.
double CosAngle3D(const Float64Triple& a, const Float64Triple& b);
double ProjectionLength3D(const Float64Triple& vector, const Float64Triple& direction);

}  // namespace station
