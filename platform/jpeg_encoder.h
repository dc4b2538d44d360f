#pragma once

#include <cstddef>
#include <vector>

#include "platform/bitmap.h"

namespace station {

enum class JpegScans { Once, Progressive };  // the latter is seen coarsely first

// A JPEG of the picture. Quality runs from 1 to 100. Throws std::runtime_error for a
// picture without pixels or of more than 65,535 pixels a side.
std::vector<std::byte> CompressJpeg(const Bitmap& bitmap, int quality,
                                    JpegScans scans = JpegScans::Once);

}  // namespace station
