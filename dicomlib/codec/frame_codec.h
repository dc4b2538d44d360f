#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dicomlib/codec/color.h"
#include "dicomlib/codec/frame_shape.h"
#include "dicomlib/codec/palette.h"
#include "dicomlib/transfer_syntax.h"

class DcmItem;

namespace quennic {

// What a dataset says about each of its frames. It is read once by the thread that owns the
// dataset; frames are then decoded and encoded from plain bytes on any thread.
struct FrameFormat {
  QuennicTransferSyntax syntax = QUENNIC_SYNTAX_EXPLICIT;
  std::string photometric;  // "MONOCHROME2" where the dataset says nothing
  std::uint16_t rows = 0;
  std::uint16_t columns = 0;
  std::uint16_t samples = 1;  // per pixel
  std::uint16_t bits_allocated = 0;
  std::uint16_t bits_stored = 0;
  std::uint16_t high_bit = 0;
  std::uint16_t planar_configuration = 0;
  bool is_signed = false;
  bool legacy_lossless = false;  // lossless JPEG of the library's first encoder
  std::shared_ptr<const Palette> palette;

  // Reads the image pixel module. `syntax` is the one in which the pixel data are held, and
  // `implementation` the Implementation Class UID of the file's meta header.
  static FrameFormat read(DcmItem& dataset, QuennicTransferSyntax syntax,
                          const std::string& implementation);

  bool is_monochrome() const { return photometric.starts_with("MONOCHROME"); }
  bool is_encapsulated() const { return IsEncapsulated(syntax); }

  // Bytes of one frame in native pixel data, as the attributes describe it.
  std::size_t native_bytes() const;
};

bool is_lossless_jpeg(QuennicTransferSyntax syntax);

// The native pixels in the fragments of a frame that no image codec has compressed, `size` bytes
// when all are there. Throws CodecError for other frames.
std::vector<std::uint8_t> unpack_native(std::span<const std::uint8_t> bytes,
                                        const FrameFormat& stored, std::size_t size);

// The format of the frames that decode_frame() writes: native, monochrome as it was or "RGB" with
// three interleaved samples.
FrameFormat decoded_format(const FrameFormat& stored);

// Makes a byte of every sample of a decoded frame; `output` may be `samples` itself.
void narrow_samples(std::span<const std::uint8_t> samples, const FrameFormat& decoded,
                    std::uint8_t* output);

// Whether so many pixels can come out of so few bytes; beyond a moderate size they must be in
// proportion. To be asked before memory is taken for what a header declares.
bool is_plausible(std::uint64_t native_bytes, std::uint64_t stored_bytes);

// Decodes one frame, native or encapsulated, into `output`, which must have exactly
// decoded_format(stored).native_bytes(). Color comes in the order asked for. Throws CodecError.
void decode_frame(std::span<const std::uint8_t> bytes, const FrameFormat& stored, ColorOrder order,
                  std::span<std::uint8_t> output);

// How a frame is to be encoded.
struct Encoding {
  QuennicTransferSyntax syntax = QUENNIC_SYNTAX_EXPLICIT;
  int quality = 100;         // of lossy JPEG, 1 to 100
  int ratio = 1;             // of JPEG 2000; 1 is lossless
  bool color_as_ybr = true;  // lossless JPEG and RLE hold color as YBR_FULL, else as RGB
};

// What the dataset must say once its frames, so far of the format `native`, are encoded. Throws
// CodecError when the syntax cannot hold them or is not one that the library writes.
FrameFormat encoded_format(const FrameFormat& native, const Encoding& encoding);

// Whether extended JPEG holds the samples of a native gray frame as numbers from 0 to 4095.
// Negative ones may look like such, and so may those with a drawing in the bits above the image's.
bool fits_jpeg_extended(std::span<const std::uint8_t> pixels, const FrameFormat& native);

// Encodes one native frame whose color comes in the given order. Throws CodecError.
std::vector<std::uint8_t> encode_frame(std::span<const std::uint8_t> pixels,
                                       const FrameFormat& native, ColorOrder order,
                                       const Encoding& encoding);

}  // namespace quennic
