#pragma once

#include <cstddef>
#include <vector>

#include "platform/bitmap.h"

namespace station {

// A PNG of the picture. Throws std::runtime_error for a picture without pixels.
std::vector<std::byte> CompressPng(const Bitmap& bitmap);

}  // namespace station
