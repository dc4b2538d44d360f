/*
 * Decodes and encodes lossy JPEG frames, with libjpeg for 8-bit samples and with DCMTK's classes
 * for 12-bit samples and subsampled lossless streams. The decoder chooses by the precision and
 * kind in the headers, then swaps colors or widens samples where the caller's layout asks for it.
 * Both public encoders describe 8-bit input as a Bitmap, whose row step can be negative, and share
 * one compression routine. Errors of libjpeg jump to an ErrorTrap and those of DCMTK pass through
 * check(); both leave as CodecError.
 */
#include "dicomlib/codec/jpeg.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include <jpeglib.h>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmjpeg/djcparam.h"
#include "dcmtk/dcmjpeg/djdijg12.h"
#include "dcmtk/dcmjpeg/djdijg8.h"
#include "dcmtk/dcmjpeg/djeijg12.h"
#include "dicomlib/codec/jpeg_headers.h"

namespace quennic {
namespace {

// libjpeg reports an error by a call that must not return. The jump goes back to the function that
// set the trap, which frees libjpeg's state and throws; between the two lie no C++ objects.
struct ErrorTrap {
  // Has to stay the first member: the handlers get a pointer to it from libjpeg and cast that back
  // to the whole trap.
  jpeg_error_mgr manager;
  std::jmp_buf jump;
  char text[JMSG_LENGTH_MAX];

  // The defaults go in first, since they would overwrite the handlers set after them. The result
  // points into this trap, which therefore has to live as long as the libjpeg object that uses it.
  jpeg_error_mgr* set() {
    jpeg_std_error(&manager);
    manager.error_exit = [](j_common_ptr info) {
      auto* trap = reinterpret_cast<ErrorTrap*>(info->err);
      info->err->format_message(info, trap->text);
      std::longjmp(trap->jump, 1);
    };
    // Warnings are about damaged data, of which as much as possible is shown.
    manager.output_message = [](j_common_ptr) {};
    return &manager;
  }
};

// A progressive stream of a few kilobytes can ask for thousands of passes over a huge picture.
constexpr int kMostScans = 200;

// libjpeg calls this again and again while it works, also while it reads the scans of a
// progressive stream ahead. Scan 200 still passes, scan 201 jumps to the same trap as libjpeg's
// own errors.
void refuse_endless_scans(j_common_ptr info) {
  if (reinterpret_cast<j_decompress_ptr>(info)->input_scan_number <= kMostScans) return;
  auto* trap = reinterpret_cast<ErrorTrap*>(info->err);
  std::snprintf(trap->text, sizeof trap->text, "a JPEG stream with too many scans");
  std::longjmp(trap->jump, 1);
}

// Without a marker and with components of unknown names, libjpeg takes all color for YCbCr.
bool tells_color_model(const jpeg_decompress_struct& info) {
  // A first component named 1 is the usual sign of YCbCr, and 'R' that of RGB. The caller tests
  // for three components first, so comp_info[0] exists.
  return info.saw_JFIF_marker || info.saw_Adobe_marker || info.comp_info[0].component_id == 1 ||
         info.comp_info[0].component_id == 'R';
}

void decode_8_bits(std::span<const std::uint8_t> stream, const FrameShape& shape, ColorOrder order,
                   std::string_view photometric, std::uint8_t* output) {
  jpeg_decompress_struct info;
  jpeg_progress_mgr progress{};
  progress.progress_monitor = refuse_endless_scans;
  ErrorTrap trap;
  info.err = trap.set();
  // The trap is set before the first call that can fail, and in this function, because a jump into
  // a function that has returned is undefined.
  if (setjmp(trap.jump)) {
    jpeg_destroy_decompress(&info);
    throw CodecError(trap.text);
  }
  jpeg_create_decompress(&info);
  // Creating the object clears its fields except a few such as `err`, so this cannot be set
  // earlier.
  info.progress = &progress;
  jpeg_mem_src(&info, stream.data(), stream.size());
  jpeg_read_header(&info, TRUE);
  // Looked at again, because libjpeg may find other headers in a stream made to confuse.
  if (info.image_width != shape.columns || info.image_height != shape.rows ||
      info.num_components != static_cast<int>(shape.samples)) {
    jpeg_destroy_decompress(&info);
    throw CodecError("the JPEG stream has another geometry than the image");
  }
  // The dataset only counts where the stream is silent; otherwise a stream that says YCbCr would
  // keep its colors unconverted.
  if (info.num_components == 3 && photometric == "RGB" && !tells_color_model(info))
    info.jpeg_color_space = JCS_RGB;
  // Both color spaces give three bytes per pixel, which is what the row addresses below count on.
  if (info.num_components == 3)
    info.out_color_space = order == ColorOrder::kBlueFirst ? JCS_EXT_BGR : JCS_EXT_RGB;
  jpeg_start_decompress(&info);
  while (info.output_scanline < info.output_height) {
    // libjpeg moves output_scanline on after each row. Row 2 of a color frame of 100 columns
    // starts at byte 2 * 100 * 3 = 600.
    JSAMPROW row = output + std::size_t{info.output_scanline} * shape.columns * shape.samples;
    jpeg_read_scanlines(&info, &row, 1);
  }
  jpeg_finish_decompress(&info);
  jpeg_destroy_decompress(&info);
}

// DCMTK keeps a reference to its parameters. Color is converted when the stream looks like YCbCr;
// a subsampled lossless stream can be nothing else.
const DJCodecParameter kGuessColor(ECC_monochrome, EDC_guess, EUC_never, EPC_default);
const DJCodecParameter kConvertColor(ECC_monochrome, EDC_always, EUC_never, EPC_default);

void check(const OFCondition& condition) {
  if (condition.bad()) throw CodecError(condition.text());
}

void decode_with_dcmtk(DJDecoder&& decoder, std::span<const std::uint8_t> stream,
                       std::span<std::uint8_t> output) {
  const auto feed = [&](std::span<const std::uint8_t> bytes) {
    // The decoder only reads its input.
    return decoder.decode(const_cast<Uint8*>(bytes.data()), static_cast<Uint32>(bytes.size()),
                          output.data(), static_cast<Uint32>(output.size()), OFFalse);
  };
  check(decoder.init());
  OFCondition result = feed(stream);
  // It waits for more where a stream ends early; an end marker makes it show what there is.
  constexpr std::uint8_t kEnd[] = {0xFF, 0xD9};
  // The decoder keeps its state between the calls, so the marker is read as the continuation of
  // the stream.
  if (result == EJ_Suspension) result = feed(kEnd);
  check(result);
}

// A borrowed view of 8-bit pixels. `top_row` is the row encoded first, and `row_step` leads to the
// next one, backwards in memory when it is negative.
struct Bitmap {
  const std::uint8_t* top_row;
  std::ptrdiff_t row_step;
  std::uint32_t columns;
  std::uint32_t rows;
  int samples;
  ColorOrder order;
};

// A stream in the memory that libjpeg allocates for it.
struct JpegStream {
  // Null makes libjpeg allocate the buffer with malloc, hence std::free in the destructor. Copies
  // are forbidden because two of them would free the same memory.
  unsigned char* bytes = nullptr;
  unsigned long length = 0;

  JpegStream() = default;
  JpegStream(const JpegStream&) = delete;
  ~JpegStream() { std::free(bytes); }
};

void encode_8_bits(const Bitmap& bitmap, int quality, bool subsampled, JpegStream& stream) {
  jpeg_compress_struct info;
  ErrorTrap trap;
  info.err = trap.set();
  if (setjmp(trap.jump)) {
    jpeg_destroy_compress(&info);
    throw CodecError(trap.text);
  }
  jpeg_create_compress(&info);
  // Address and length are final only after jpeg_finish_compress, because the buffer may be
  // replaced as it grows.
  jpeg_mem_dest(&info, &stream.bytes, &stream.length);
  info.image_width = bitmap.columns;
  info.image_height = bitmap.rows;
  info.input_components = bitmap.samples;
  info.in_color_space = bitmap.samples == 1                      ? JCS_GRAYSCALE
                        : bitmap.order == ColorOrder::kBlueFirst ? JCS_EXT_BGR
                                                                 : JCS_EXT_RGB;
  // The defaults depend on the input color space, so that is set before. Quality and sampling come
  // after, since this call resets both.
  jpeg_set_defaults(&info);
  jpeg_set_quality(&info, quality, TRUE);
  // The defaults give luma twice the sampling of the other components in both directions; equal
  // factors of 1 keep color at full resolution.
  if (!subsampled) info.comp_info[0].h_samp_factor = info.comp_info[0].v_samp_factor = 1;
  jpeg_start_compress(&info, TRUE);
  while (info.next_scanline < info.image_height) {
    // With a step of -16, row 3 lies 48 bytes before the top row.
    JSAMPROW row = const_cast<JSAMPROW>(bitmap.top_row + info.next_scanline * bitmap.row_step);
    jpeg_write_scanlines(&info, &row, 1);
  }
  jpeg_finish_compress(&info);
  jpeg_destroy_compress(&info);
}

// Owns the stream outside the function that libjpeg jumps back into, so no destructor is passed
// over by a jump.
std::vector<std::uint8_t> encode_8_bits(const Bitmap& bitmap, int quality, bool subsampled) {
  JpegStream stream;
  encode_8_bits(bitmap, quality, subsampled, stream);
  return {stream.bytes, stream.bytes + stream.length};
}

std::vector<std::uint8_t> encode_12_bits(std::span<const std::uint8_t> pixels,
                                         const FrameShape& shape, int quality) {
  if (!FitsBits(pixels)) throw CodecError("a sample does not fit the 12 bits of JPEG Extended");
  std::vector<Uint16> samples(shape.pixels());
  // Copied because the bytes need not be aligned for 16-bit access. The sizes agree since the
  // caller sends only gray samples of two bytes here.
  std::memcpy(samples.data(), pixels.data(), shape.bytes());

  DJCompressIJG12Bit encoder(kGuessColor, EJM_sequential, static_cast<Uint8>(quality));
  Uint8* stream = nullptr;
  Uint32 length = 0;
  const OFCondition result =
      encoder.encode(static_cast<Uint16>(shape.columns), static_cast<Uint16>(shape.rows),
                     EPI_Monochrome2, 1, samples.data(), stream, length);
  // Takes over the encoder's buffer before check() can throw.
  const std::unique_ptr<Uint8[]> owner(stream);
  check(result);
  return {stream, stream + length};
}

}  // namespace

void DecodeLossyJpegFrame(std::span<const std::uint8_t> stream, const JpegHeaders& headers,
                          const FrameShape& shape, ColorOrder order, std::span<std::uint8_t> output,
                          std::string_view photometric) {
  const int sample_bytes = headers.precision > 8 ? 2 : 1;
  // One-byte samples for a two-byte shape fill only the first half of the output and are widened
  // at the end. A gray frame of 100 x 50 then decodes into 5000 of its 10000 bytes.
  const auto decoded = output.first(shape.pixels() * shape.samples * sample_bytes);
  if (sample_bytes == 1 && !headers.lossless) {
    decode_8_bits(stream, shape, order, photometric, decoded.data());
  } else {
    // Beyond 8 bits, DCMTK's decoder does not check lossless samples before it converts them.
    if (headers.lossless && sample_bytes == 2)
      throw CodecError("subsampled lossless JPEG of more than 8 bits");
    if (headers.lossless)
      decode_with_dcmtk(DJDecompressIJG8Bit(kConvertColor, OFTrue), stream, decoded);
    else
      decode_with_dcmtk(DJDecompressIJG12Bit(kGuessColor, OFTrue), stream, decoded);
    // DCMTK delivers red first, so blue first needs a swap in place; the libjpeg branch has the
    // order already.
    if (shape.samples == 3 && order == ColorOrder::kBlueFirst)
      SwapRedAndBlue(decoded, sample_bytes, decoded.data());
  }
  if (sample_bytes < static_cast<int>(shape.sample_bytes)) WidenSamples(output);
}

// Gathers the bits set in any low byte and in any high byte, then tests them once. Samples 0x0FFF
// and 0x0100 give 0x0FFF, and shifting by 12 leaves 0; a single 0x1000 leaves 1 and fails. No
// samples at all fit.
bool FitsBits(std::span<const std::uint8_t> samples, int bits) {
  std::uint8_t low = 0, high = 0;
  for (std::size_t i = 1; i < samples.size(); i += 2) {
    low |= samples[i - 1];
    high |= samples[i];
  }
  return (high << 8 | low) >> bits == 0;
}

std::vector<std::uint8_t> EncodeLossyJpegFrame(std::span<const std::uint8_t> pixels,
                                               const FrameShape& shape, ColorOrder order,
                                               int quality) {
  // The encoders take their addresses from the shape alone, so the size has to match before they
  // run.
  if (pixels.size() != shape.bytes()) throw CodecError("a frame of another size than its geometry");
  quality = std::clamp(quality, 1, 100);
  if (shape.sample_bytes == 2 && shape.samples == 1) return encode_12_bits(pixels, shape, quality);
  if (shape.sample_bytes != 1 || (shape.samples != 1 && shape.samples != 3))
    throw CodecError("lossy JPEG holds gray or 8-bit color frames only");
  return encode_8_bits({pixels.data(), static_cast<std::ptrdiff_t>(shape.row_bytes()),
                        shape.columns, shape.rows, static_cast<int>(shape.samples), order},
                       quality, false);
}

std::vector<std::uint8_t> CompressBitmapToJpegLossy8Bit(const std::uint8_t* top_row,
                                                        std::uint32_t columns, std::uint32_t rows,
                                                        int quality) {
  // Rounds up to a multiple of four: 5 columns take 15 bytes, and (15 + 3) / 4 * 4 = 16. The step
  // is negative because lower rows come earlier in memory.
  const std::ptrdiff_t row_bytes = (std::ptrdiff_t{columns} * 3 + 3) / 4 * 4;
  return encode_8_bits({top_row, -row_bytes, columns, rows, 3, ColorOrder::kBlueFirst}, quality,
                       true);
}

}  // namespace quennic
