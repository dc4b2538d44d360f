#pragma once

#include <optional>
#include <span>

#include "dicom/image/ultrasound.h"
#include "platform/float64_point.h"

namespace station {

// Centimeters from column to column and from row to row, by the first region of an ultrasound image
// that measures lengths and has all these points, which are places in the image. Of a region that
// shows movements over time, only vertical lines have a length; 0 for all others there.
std::optional<TFloat64Point> USPixelSize(std::span<const TZRUSRegionCalibration> regions,
                                         std::span<const TFloat64Point> points);
// The same for the area within a polygon. Some devices don't say of a region what it shows.
std::optional<TFloat64Point> USPixelSizeOfArea(std::span<const TZRUSRegionCalibration> regions,
                                               std::span<const TFloat64Point> polygon);

// What the pixels of all regions measure that show the body itself; 0 where they differ, so that
// one ruler can't serve them. Nothing where no region does.
std::optional<TFloat64Point> USPixelSize(std::span<const TZRUSRegionCalibration> regions);

}  // namespace station
