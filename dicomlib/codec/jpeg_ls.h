#pragma once

#include <cstdint>
#include <span>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {

struct JpegHeaders;

// Decodes one frame of JPEG-LS, lossless or not, into `output`, which has the size of `shape`. The
// headers are those of the stream; their geometry must be that of `shape`. Throws CodecError.
void DecodeJpegLsFrame(std::span<const std::uint8_t> stream, const JpegHeaders& headers,
                       const FrameShape& shape, std::span<std::uint8_t> output);

}  // namespace quennic
