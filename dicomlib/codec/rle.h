#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {

// RLE Lossless (PS3.5, Annex G): one PackBits segment for every byte of a pixel, the high byte of a
// sample first.

// Decodes one frame into `output`, which has the size of `shape`. What a segment lacks at its end
// stays zero. Throws CodecError.
void DecodeRLEFrame(std::span<const std::uint8_t> fragment, const FrameShape& shape,
                    std::span<std::uint8_t> output);

// Throws CodecError for pixels of more than 15 bytes.
std::vector<std::uint8_t> EncodeRLEFrame(std::span<const std::uint8_t> pixels,
                                         const FrameShape& shape);

}  // namespace quennic
