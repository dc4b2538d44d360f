#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "dicomlib/codec/color.h"
#include "dicomlib/codec/frame_shape.h"

namespace quennic {

struct JpegHeaders;

// Decodes one frame of lossy JPEG: baseline, extended with 8 or 12 bits, progressive; also the
// subsampled lossless streams of 8 bits that the library's own decoder leaves out. The headers are
// those of the stream; their geometry must be that of `shape`. Color becomes RGB in the given
// order, whatever model the stream has; where it doesn't tell, the photometric interpretation of
// the dataset counts. Throws CodecError.
void DecodeLossyJpegFrame(std::span<const std::uint8_t> stream, const JpegHeaders& headers,
                          const FrameShape& shape, ColorOrder order, std::span<std::uint8_t> output,
                          std::string_view photometric = {});

// Whether all two-byte samples fit so many bits; extended JPEG holds 12.
bool FitsBits(std::span<const std::uint8_t> samples, int bits = 12);

// A baseline stream for one-byte samples, without subsampling for color; an extended one for
// two-byte gray samples, which must fit 12 bits. Quality goes from 1 to 100. Throws
// CodecError.
std::vector<std::uint8_t> EncodeLossyJpegFrame(std::span<const std::uint8_t> pixels,
                                               const FrameShape& shape, ColorOrder order,
                                               int quality);

// A small baseline stream of a 24-bit bitmap, blue first. `top_row` is its highest row; each next
// one lies lower in memory, by the row's length rounded up to four bytes. Throws CodecError.
std::vector<std::uint8_t> CompressBitmapToJpegLossy8Bit(const std::uint8_t* top_row,
                                                        std::uint32_t columns, std::uint32_t rows,
                                                        int quality);

}  // namespace quennic
