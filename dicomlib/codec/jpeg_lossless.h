#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {

// Lossless JPEG (process 14, any predictor): the library's own codec, because old objects need the
// legacy reading below and because it is several times faster than the one in DCMTK.

struct JpegHeaders;

enum class LosslessJpegDialect {
  kStandard,
  // Streams of the library's first encoder, known by the Implementation Class UID
  // 1.2.999.424242.1.3: neighbours are signed, and a difference of category 16 has 16 bits.
  kLegacy,
};

// Decodes one frame of one or three components into `output`, which has the size of `shape`; the
// headers are those of the stream, and their geometry must be that of `shape`. Samples of up to 8
// bits may go into two bytes. Throws CodecError.
void DecodeLosslessJpegFrame(const JpegHeaders& headers, LosslessJpegDialect dialect,
                             const FrameShape& shape, std::span<std::uint8_t> output);

// A whole JPEG stream of one or three components with predictor 1, which suits both lossless JPEG
// transfer syntaxes. Throws CodecError.
std::vector<std::uint8_t> EncodeLosslessJpegFrame(std::span<const std::uint8_t> pixels,
                                                  const FrameShape& shape);

}  // namespace quennic
