#pragma once

#include <array>
#include <vector>

#include "imaging/presentation.h"
#include "platform/image_ops.h"

namespace station {

// A color for each gray, straight between the points of the map. Throws std::invalid_argument for
// fewer than two points.
std::array<ColorEntry, 256> ExpandColorMap(std::vector<TZRColorMapEntry> points);

}  // namespace station
