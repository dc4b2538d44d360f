#include "imaging/layers/us_calibration.h"

#include <algorithm>
#include <cmath>

namespace station {
namespace {

constexpr int kCentimeters = 3, kSeconds = 4;
enum SpatialFormat { k2D = 1, kMMode = 2 };

// A region names its last pixels, and reaches to their outer edges.
bool Has(const TZRUSRegionCalibration& region, TFloat64Point point) {
  return point.X >= region.RegionLocationMinX0 && point.Y >= region.RegionLocationMinY0 &&
         point.X <= region.RegionLocationMaxX1 + 1.0 && point.Y <= region.RegionLocationMaxY1 + 1.0;
}

bool HasAll(const TZRUSRegionCalibration& region, std::span<const TFloat64Point> points) {
  return std::ranges::all_of(points, [&](TFloat64Point point) { return Has(region, point); });
}

bool InCentimeters(int unit, double delta) {
  return unit == kCentimeters && std::isfinite(delta) && delta != 0;
}

bool MeasuresAcross(const TZRUSRegionCalibration& region) {
  return InCentimeters(region.PhysicalUnitsXDirection, region.PhysicalDeltaX);
}

bool MeasuresDown(const TZRUSRegionCalibration& region) {
  return InCentimeters(region.PhysicalUnitsYDirection, region.PhysicalDeltaY);
}

bool Measures(const TZRUSRegionCalibration& region, bool is_vertical) {
  if (!MeasuresDown(region)) return false;
  if (is_vertical && region.RegionSpatialFormat == kMMode) return true;
  return region.RegionSpatialFormat == k2D && (is_vertical || MeasuresAcross(region));
}

// Across a region of time, nothing has a length.
TFloat64Point PixelSize(const TZRUSRegionCalibration& region) {
  return {MeasuresAcross(region) ? std::abs(region.PhysicalDeltaX) : 0,
          std::abs(region.PhysicalDeltaY)};
}

// As upright as a hand draws it.
bool IsVertical(std::span<const TFloat64Point> points) {
  constexpr double kAskew = 0.05;  // of its height
  constexpr double kUnsteady = 2;  // pixels, which are more than that in a thin wall
  const auto [left, right] = std::ranges::minmax(points, {}, &TFloat64Point::X);
  const auto [top, bottom] = std::ranges::minmax(points, {}, &TFloat64Point::Y);
  return right.X - left.X <= std::max(kUnsteady, kAskew * (bottom.Y - top.Y));
}

// For points that no region measures, the size counts that the image states for all its pixels. Not
// in a Doppler curve, where it would turn seconds and velocities into centimeters.
std::optional<TFloat64Point> SizeElsewhere(std::span<const TZRUSRegionCalibration> regions,
                                           std::span<const TFloat64Point> points) {
  const bool is_time = std::ranges::any_of(regions, [&](const TZRUSRegionCalibration& region) {
    return region.PhysicalUnitsXDirection == kSeconds && HasAll(region, points);
  });
  return is_time ? std::optional(TFloat64Point()) : std::nullopt;
}

}  // namespace

std::optional<TFloat64Point> USPixelSize(std::span<const TZRUSRegionCalibration> regions,
                                         std::span<const TFloat64Point> points) {
  if (points.empty()) return {};
  const bool is_vertical = IsVertical(points);
  for (const TZRUSRegionCalibration& region : regions) {
    if (Measures(region, is_vertical) && HasAll(region, points)) return PixelSize(region);
  }
  return SizeElsewhere(regions, points);
}

std::optional<TFloat64Point> USPixelSizeOfArea(std::span<const TZRUSRegionCalibration> regions,
                                               std::span<const TFloat64Point> polygon) {
  const auto found = std::ranges::find_if(regions, [&](const TZRUSRegionCalibration& region) {
    return MeasuresAcross(region) && MeasuresDown(region) && HasAll(region, polygon);
  });
  return found == regions.end() ? SizeElsewhere(regions, polygon) : PixelSize(*found);
}

std::optional<TFloat64Point> USPixelSize(std::span<const TZRUSRegionCalibration> regions) {
  const auto is_same = [](double a, double b) { return std::abs(a - b) <= 1e-3 * a; };
  std::optional<TFloat64Point> common;
  for (const TZRUSRegionCalibration& region : regions) {
    if (!Measures(region, /*is_vertical=*/false)) continue;
    const TFloat64Point size = PixelSize(region);
    if (!common) common = size;
    if (!is_same(common->X, size.X) || !is_same(common->Y, size.Y)) return TFloat64Point();
  }
  return common;
}

}  // namespace station
