#include "foundation/geometry.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>
#include <numbers>

#include "foundation/affine.h"

namespace station {
namespace {

using testing::DoubleNear;
using testing::Optional;

MATCHER_P2(At, x, y, "") {
  return SqrDistance(arg, TFloat64Point(x, y)) < 1e-16;
}

TEST(Geometry, RoundsHalvesToEven) {
  EXPECT_EQ(Float64PointToPoint({2.5, 3.5}), (TPoint{2, 4}));
  EXPECT_EQ(Float64PointToPoint({-2.5, 0.5}), (TPoint{-2, 0}));
  // Coordinates of a damaged file.
  EXPECT_EQ(Float64PointToPoint({1e300, std::nan("")}),
            (TPoint{std::numeric_limits<std::int32_t>::max(), 0}));
  EXPECT_EQ(MidPoint(TPoint{0, 0}, TPoint{5, 7}), (TPoint{2, 4}));
}

TEST(Geometry, MovesRectangles) {
  TRect rect{10, 20, 4, 2};
  NormalizeRect(rect);
  EXPECT_EQ(rect, (TRect{4, 2, 10, 20}));
  CenterRectAt(rect, TPoint{0, 0});
  EXPECT_EQ(rect, (TRect{-3, -9, 3, 9}));

  EXPECT_TRUE(RectsIntersect(TRect{0, 0, 2, 2}, TRect{1, 1, 3, 3}));
  EXPECT_FALSE(RectsIntersect(TRect{0, 0, 2, 2}, TRect{2, 0, 3, 2}));
  EXPECT_EQ(IntersectRects({0, 0, 2, 2}, {1, -1, 3, 1}), TFloat64Rect(1, 0, 2, 1));
}

TEST(Geometry, SegmentsIntersect) {
  const TFloat64Line line({0, 0}, {10, 10});
  const struct {
    TFloat64Line other;
    bool expected;
  } cases[] = {
      {{{0, 10}, {10, 0}}, true},  {{{10, 10}, {20, 0}}, true},    // a common end
      {{{5, 5}, {20, 20}}, true},  {{{11, 11}, {20, 20}}, false},  // on the same line
      {{{0, 1}, {10, 11}}, false}, {{{6, 4}, {10, 0}}, false},    {{{20, 20}, {-5, -5}}, true},
  };
  for (const auto& [other, expected] : cases) {
    EXPECT_EQ(SegmentsIntersect(line, other), expected) << other.Pt2.X;
    EXPECT_EQ(SegmentsIntersect(other, line), expected) << other.Pt2.X;
  }
}

TEST(Geometry, LineIntersectsRect) {
  const TFloat64Rect rect(10, 10, 0, 0);  // its sides need not be in order
  EXPECT_TRUE(LineIntersectsRect(rect, {{2, 2}, {3, 3}}));
  EXPECT_TRUE(LineIntersectsRect(rect, {{-5, 5}, {15, 6}}));
  EXPECT_TRUE(LineIntersectsRect(rect, {{15, 5}, {5, 5}}));
  // Right of and below one corner, left of and above another, and yet beside the rectangle.
  EXPECT_FALSE(LineIntersectsRect(rect, {{1, 12}, {-1, 9}}));
  EXPECT_FALSE(LineIntersectsRect(rect, {{12, 1}, {9, -1}}));
}

TEST(Geometry, LineIntersection) {
  const struct {
    TFloat64Line a, b;
    TFloat64Point point;
    bool within;
  } cases[] = {
      {{{0, 0}, {10, 10}}, {{0, 10}, {10, 0}}, {5, 5}, true},
      {{{0, 0}, {1, 1}}, {{0, 10}, {10, 0}}, {5, 5}, false},
      {{{5, 0}, {5, 4}}, {{0, 5}, {10, 5}}, {5, 5}, false},  // a vertical one ends before
      {{{5, 0}, {5, 5}}, {{0, 5}, {10, 5}}, {5, 5}, true},
      {{{0, 0}, {1, 1}}, {{1, 0}, {2, 1}}, {2147483647, 2147483647}, false},
  };
  for (const auto& c : cases) {
    const LineCrossing crossing = LineIntersection(c.a, c.b);
    EXPECT_THAT(crossing.Point, At(c.point.X, c.point.Y));
    EXPECT_EQ(crossing.WithinSegments, c.within);
  }
}

TEST(Geometry, CrossesRectangleEdges) {
  const TRect rect{0, 0, 10, 20};
  EXPECT_THAT(LineRectIntersection(rect, {{5, 10}, {5, 40}}), Optional(At(5, 20)));
  EXPECT_THAT(LineRectIntersection(rect, {{5, 10}, {-30, 10}}), Optional(At(0, 10)));
  EXPECT_EQ(LineRectIntersection(rect, {{50, 0}, {50, 40}}), std::nullopt);

  EXPECT_THAT(RayExitPointOfRect(rect, {{5, 10}, {5, 9}}), Optional(At(5, 0)));
  EXPECT_THAT(RayExitPointOfRect(rect, {{-5, 10}, {0, 10}}), Optional(At(10, 10)));
  EXPECT_EQ(RayExitPointOfRect(rect, {{5, 19}, {5, 30}}), std::nullopt);
}

TEST(Geometry, Distances) {
  // Between its ends, the nearest point of a segment lies below the point; outside it is an end.
  EXPECT_DOUBLE_EQ(LineHitDistance({0, 0}, {100, 0}, {30, 7}), 7);
  EXPECT_DOUBLE_EQ(LineHitDistance({0, 0}, {100, 0}, {103, 4}), 5);
  EXPECT_DOUBLE_EQ(LineHitDistance({1, 1}, {1, 1}, {4, 5}), 5);
  EXPECT_DOUBLE_EQ(DistanceToRectEdge({3, 9}, TRect{0, 0, 10, 10}), 1);

  EXPECT_TRUE(PtNearLine({200, 1}, {{0, 0}, {100, 0}}, 2));
  EXPECT_FALSE(PtNearSegment({200, 1}, {0, 0}, {100, 0}, 2));
  EXPECT_TRUE(PtNearSegment({101, 1}, {0, 0}, {100, 0}, 2));
  EXPECT_FALSE(PtNearLine({0, 0}, {{0, 0}, {0, 0}}, 2));
  EXPECT_TRUE(LineCloseToLine({{50, 1}, {90, 1}}, {{0, 0}, {10, 0}}, 2));
  EXPECT_FALSE(LineCloseToLine({{50, 1}, {90, 3}}, {{0, 0}, {10, 0}}, 2));
}

TEST(Geometry, Polygons) {
  const TFloat64PointArray square = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
  EXPECT_TRUE(PtInPolygon(square, {5, 5}));
  EXPECT_TRUE(PtInPolygon(square, {0, 5}));
  EXPECT_FALSE(PtInPolygon(square, {10, 5}));
  EXPECT_FALSE(PtInPolygon(square, {15, 5}));
  EXPECT_FALSE(PtInPolygon({}, {0, 0}));
  EXPECT_DOUBLE_EQ(PolygonArea(square), 100);
  EXPECT_DOUBLE_EQ(PolylineLength(square), 30);

  // Also an edge that is almost level can be hit in its middle.
  const TFloat64PointArray flat = {{0, 0}, {100, 1}, {50, 40}};
  EXPECT_TRUE(PtOnPolygonEdge(flat, {50, 2}, 3));
  EXPECT_FALSE(PtOnPolygonEdge(flat, {50, 5}, 3));
  EXPECT_TRUE(PtOnPolygonEdge(flat, {26, 20}, 1));  // the closing edge
}

TEST(Geometry, Angles) {
  EXPECT_DOUBLE_EQ(AngleBetweenLines({0, 0}, {1, 0}, {5, 5}, {5, 4}), std::numbers::pi / 2);
  // Directions whose rounded cosine exceeds 1.
  EXPECT_EQ(AngleBetweenLines({0, 0}, {0.1, 0.3}, {0, 0}, {0.3, 0.9}), 0);
  EXPECT_EQ(CosAngle2D({0, 0}, {1, 0}), 0);
  EXPECT_EQ(CosAngle3D({0, 0, 0}, {1, 0, 0}), 0);
  EXPECT_DOUBLE_EQ(CosAngle3D({2, 0, 0}, {1, 1, 0}), std::sqrt(0.5));
  EXPECT_DOUBLE_EQ(ProjectionLength3D({3, 4, 5}, {0, 0, -2}), -5);
}

TEST(Geometry, CircleFromThreePoints) {
  const auto circle = CircleFromThreePoints({5, 2}, {2, 5}, {-1, 2});
  ASSERT_TRUE(circle);
  EXPECT_THAT(circle->Center, At(2, 2));
  EXPECT_THAT(circle->Radius, DoubleNear(3, 1e-12));
  EXPECT_FALSE(CircleFromThreePoints({0, 0}, {1, 1}, {3, 3}));
}

TEST(Affine, TransformsAndInverts) {
  const TAffineMatrix turn{.eM11 = 0, .eM12 = 2, .eM21 = -2, .eM22 = 0, .eDx = 10, .eDy = 20};
  EXPECT_THAT(TransformPoint({3, 4}, turn), At(2, 26));
  EXPECT_TRUE(IsIdentityMatrix(MultiplyMatrix(turn, InvertMatrix(turn))));
  EXPECT_FALSE(IsIdentityMatrix(turn));
  EXPECT_THROW(InvertMatrix({.eM11 = 0, .eM22 = 1}), std::domain_error);

  // A mirroring and a turn give different images in different order.
  const TAffineMatrix mirror{.eM11 = -1};
  EXPECT_THAT(TransformPoint({3, 4}, MultiplyMatrix(mirror, turn)), At(-8, -6));
  EXPECT_THAT(TransformPoint({3, 4}, MultiplyMatrix(turn, mirror)), At(8, 6));
}

TEST(Affine, CenteredCoordinates) {
  const TPoint center{100, 50};
  EXPECT_EQ(PointToCenteredCoords(TPoint{110, 20}, center), (TPoint{10, 30}));
  const TRect rect{90, 40, 120, 80};
  EXPECT_EQ(RectToCenteredCoords(rect, center), (TRect{-10, 10, 20, -30}));
  EXPECT_EQ(RectFromCenteredCoords(RectToCenteredCoords(rect, center), center), rect);
}

}  // namespace
}  // namespace station
