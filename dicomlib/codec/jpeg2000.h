#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dicomlib/codec/color.h"
#include "dicomlib/codec/frame_shape.h"

namespace quennic {

// What the main header of a JPEG 2000 codestream says.
struct Jpeg2000Header {
  // Finds the codestream in `stream`, which may be a JP2 file. Throws CodecError when there is none
  // or when the stream is too short for what its header promises.
  explicit Jpeg2000Header(std::span<const std::uint8_t> stream);

  std::span<const std::uint8_t> codestream;
  std::uint32_t columns = 0;
  std::uint32_t rows = 0;
  std::uint32_t components = 0;
  int precision = 0;  // of the first component
};

// How many threads work on one frame, unless it is one of many that the library decodes or encodes
// side by side. 0 and less count as 1.
void SetJpeg2000Threads(int count);
int Jpeg2000Threads();

// Decodes one frame into `output`, which has the size of `shape`; the codestream must have its
// geometry. True when the codestream held transformed color, which
// is now red, green and blue in the given order; otherwise the components keep theirs. Throws
// CodecError.
bool DecodeJpeg2000Frame(const Jpeg2000Header& header, const FrameShape& shape, ColorOrder order,
                         std::span<std::uint8_t> output);

// Decodes a gray frame at half its size, a quarter and so on, which spares most of the work: halved
// this many times, or as often as the codestream can be. The result is the shape of what was
// written to `output`, which has the size of `shape`. Throws CodecError.
FrameShape DecodeReducedJpeg2000Frame(const Jpeg2000Header& header, const FrameShape& shape,
                                      int halvings, std::span<std::uint8_t> output);

struct Jpeg2000Options {
  int ratio = 1;  // of compression; 1 is lossless
  int bits_stored = 16;
  bool is_signed = false;
  ColorOrder order = ColorOrder::kRedFirst;
};

// A bare codestream; color goes through the color transform. Throws CodecError.
std::vector<std::uint8_t> EncodeJpeg2000Frame(std::span<const std::uint8_t> pixels,
                                              const FrameShape& shape,
                                              const Jpeg2000Options& options);

}  // namespace quennic
