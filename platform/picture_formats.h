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

// Cameras and scanners store pixels as they come, and beside them how to look at them: 1 to 8, the
// same numbers in all formats. Any other number changes nothing.
void TurnUpright(DecodedPicture& picture, int orientation);
int FindJpegOrientation(std::span<const std::byte> file);

inline constexpr double kInch = 0.0254;  // m

}  // namespace station
