// Single encoded frames of any kind. Inputs to start from are the fragments of compressed images,
// as dcmdump +W writes them.

#include <cstdint>

#include "dicomlib/codec/frame_codec.h"
#include "dicomlib/codec/jpeg2000.h"
#include "dicomlib/codec/jpeg_headers.h"

using namespace quennic;

namespace {

// As many as 1024 by 1024. A frame whose header claims more is dropped before the output is
// allocated.
constexpr std::size_t kMostPixels = 1 << 20;

void try_decode(std::span<const std::uint8_t> frame, FrameFormat format) {
  // Widened first, since 65535 * 65535 doesn't fit in an int.
  if (std::size_t{format.columns} * format.rows > kMostPixels) return;
  format.photometric = format.samples == 1 ? "MONOCHROME2" : "YBR_FULL";
  format.bits_stored = 8;
  std::vector<std::uint8_t> output(decoded_format(format).native_bytes());
  // A CodecError is a proper answer to a broken frame; other exceptions pass through and count as
  // a finding.
  try {
    decode_frame(frame, format, ColorOrder::kBlueFirst, output);
  } catch (const CodecError&) {
  }
}

// The format that the frame itself tells, so that decoders get to see it.
FrameFormat described(std::size_t columns, std::size_t rows, std::size_t samples, int precision) {
  FrameFormat format;
  format.columns = static_cast<std::uint16_t>(columns);
  format.rows = static_cast<std::uint16_t>(rows);
  format.samples = static_cast<std::uint16_t>(samples);
  // A precision of 12 gets 16 bits, one of 8 gets 8.
  format.bits_allocated = precision > 8 ? 16 : 8;
  return format;
}

// The first two bytes choose the decoders: FF D8 begins a JPEG, FF 4F a JPEG 2000 codestream, and
// anything else goes to RLE and deflate. A CodecError from reading the headers is caught by the
// caller.
void decode_any(std::span<const std::uint8_t> frame) {
  if (frame.size() < 4) return;
  if (frame[0] == 0xFF && frame[1] == 0xD8) {
    const JpegHeaders headers(frame);
    FrameFormat format =
        described(headers.columns, headers.rows, headers.components.size(), headers.precision);
    // Tries each syntax whatever kind of JPEG it is, so that decoders also meet frames that aren't
    // theirs.
    for (QuennicTransferSyntax syntax :
         {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, QUENNIC_SYNTAX_JPEG_LS}) {
      format.syntax = syntax;
      try_decode(frame, format);
    }
    // The loop has left JPEG-LS in `syntax`, so it is set back for the third try.
    format.syntax = QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER;
    format.legacy_lossless = true;
    try_decode(frame, format);
  } else if (frame[0] == 0xFF && frame[1] == 0x4F) {
    const Jpeg2000Header header(frame);
    FrameFormat format =
        described(header.columns, header.rows, header.components, header.precision);
    format.syntax = QUENNIC_SYNTAX_JPEG_2000;
    try_decode(frame, format);
  } else {
    // No size is read from these frames, so it is fixed and the first byte picks the rest: 3 gives
    // three samples of 8 bits, 4 gives one of 16.
    FrameFormat format = described(64, 64, frame[0] % 3 ? 1 : 3, frame[0] % 2 ? 8 : 16);
    for (QuennicTransferSyntax syntax : {QUENNIC_SYNTAX_RLE, QUENNIC_SYNTAX_DEFLATED_FRAMES}) {
      format.syntax = syntax;
      try_decode(frame, format);
    }
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    decode_any({data, size});
  } catch (const CodecError&) {
  }
  return 0;
}
