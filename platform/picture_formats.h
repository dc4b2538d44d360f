#pragma once

#include <cstdint>

#include "platform/picture.h"

// The decoders behind picture.h, one a format.
namespace station {

int CountTiffPages(std::span<const std::byte> file);
DecodedPicture DecodeTiff(std::span<const std::byte> file, int page);
DecodedPicture DecodeGif(std::span<const std::byte> file);
DecodedPicture DecodeJpeg(std::span<const std::byte> file);
DecodedPicture DecodePng(std::span<const std::byte> file);

// Without content yet. Throws when no picture is that large.
DecodedPicture MakePicture(std::int64_t width, std::int64_t height, int samples = 3);

inline constexpr double kInch = 0.0254;  // m

}  // namespace station
