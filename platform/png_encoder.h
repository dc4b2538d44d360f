#pragma once

#include <cstddef>
#include <vector>

#include "platform/bitmap.h"

namespace station {

// A whole PNG file. Throws std::runtime_error.
std::vector<std::byte> CompressPng(const Bitmap& bitmap);

}  // namespace station
