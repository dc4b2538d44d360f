#include <tiffio.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <limits>
#include <memory>

#include "dicomlib/call.h"
#include "dicomlib/codec/color.h"
#include "dicomlib/codec/frame_codec.h"
#include "dicomlib/codec/jpeg.h"
#include "dicomlib/codec/jpeg_headers.h"
#include "dicomlib/logging.h"
#include "dicomlib/paths.h"
#include "quennic/pixels.h"

using namespace quennic;

namespace {

struct Freed {
  void operator()(void* memory) const { std::free(memory); }
};
using Memory = std::unique_ptr<std::uint8_t, Freed>;

Memory allocate(std::uint64_t size) {
  Memory memory(static_cast<std::uint8_t*>(std::calloc(size, 1)));
  if (!memory) throw std::bad_alloc();
  return memory;
}

// The outputs of both imports.
struct Imported {
  const char** photometric;
  std::uint16_t* samples;
  std::uint16_t* rows;
  std::uint16_t* columns;
  std::uint16_t* bits_allocated;
  std::uint16_t* bits_stored;
  std::uint16_t* high_bit;
  void** pixels;
  std::uint32_t* length;

  void clear() const {
    *photometric = nullptr;
    *samples = *rows = *columns = *bits_allocated = *bits_stored = *high_bit = 0;
    *pixels = nullptr;
    *length = 0;
  }

  // Throws when the picture is larger than an image can be.
  FrameShape describe(std::uint32_t width, std::uint32_t height, std::uint32_t components) const {
    const FrameShape shape{width, height, components == 1 ? 1u : 3u, 1};
    constexpr std::uint32_t kMost = std::numeric_limits<std::uint16_t>::max();
    if (width > kMost || height > kMost || shape.bytes() > UINT32_MAX)
      throw CodecError("a picture of " + std::to_string(width) + " x " + std::to_string(height));
    *photometric = shape.samples == 1 ? "MONOCHROME2" : "RGB";
    *samples = static_cast<std::uint16_t>(shape.samples);
    *rows = static_cast<std::uint16_t>(height);
    *columns = static_cast<std::uint16_t>(width);
    *bits_allocated = *bits_stored = 8;
    *high_bit = 7;
    return shape;
  }

  void hand_out(Memory memory, const FrameShape& shape) const {
    *pixels = memory.release();
    *length = static_cast<std::uint32_t>(shape.bytes());
  }
};

// Runs an import that leaves no half of a result behind.
template <class F>
bool import(const char* path, const Imported& outputs, F body) {
  outputs.clear();
  if (path && *path && call(false, [&] { return body(file_path(path)); })) return true;
  outputs.clear();
  return false;
}

int log_tiff_error(TIFF*, void*, const char*, const char* format, va_list arguments) {
  char text[512];
  std::vsnprintf(text, sizeof text, format, arguments);
  OFLOG_ERROR(log::reading, "DCMImportTIFF - " << text);
  return 1;
}

}  // namespace

bool DCMImportJPEG(const char* path, const char** photometric, uint16_t* samples, uint16_t* rows,
                   uint16_t* columns, uint16_t* bits_allocated, uint16_t* bits_stored,
                   uint16_t* high_bit, void** pixels, uint32_t* length) {
  const Imported outputs{photometric, samples,  rows,   columns, bits_allocated,
                         bits_stored, high_bit, pixels, length};
  return import(path, outputs, [&](const std::filesystem::path& file) {
    std::ifstream input(file, std::ios::binary);
    const std::vector<std::uint8_t> stream{std::istreambuf_iterator<char>(input), {}};
    if (stream.empty()) throw CodecError(file.string() + " cannot be read");
    const JpegHeaders headers(stream);
    const FrameShape shape = outputs.describe(
        headers.columns, headers.rows, static_cast<std::uint32_t>(headers.components.size()));
    if (!is_plausible(shape.bytes(), stream.size()))
      throw CodecError("a picture larger than its file can hold");
    Memory picture = allocate(shape.bytes());
    DecodeLossyJpegFrame(stream, headers, shape, ColorOrder::kRedFirst,
                         {picture.get(), shape.bytes()});
    outputs.hand_out(std::move(picture), shape);
    return true;
  });
}

bool DCMImportTIFF(const char* path, const char** photometric, uint16_t* samples, uint16_t* rows,
                   uint16_t* columns, uint16_t* bits_allocated, uint16_t* bits_stored,
                   uint16_t* high_bit, void** pixels, uint32_t* length) {
  const Imported outputs{photometric, samples,  rows,   columns, bits_allocated,
                         bits_stored, high_bit, pixels, length};
  return import(path, outputs, [&](const std::filesystem::path& file) {
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(
        TIFFOpenOptionsAlloc(), TIFFOpenOptionsFree);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), log_tiff_error, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), log_tiff_error, nullptr);
    const std::unique_ptr<TIFF, void (*)(TIFF*)> tiff(TIFFOpenExt(file.c_str(), "r", options.get()),
                                                      TIFFClose);
    std::uint32_t width = 0, height = 0;
    if (!tiff || !TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) ||
        !TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height))
      return false;
    const FrameShape shape = outputs.describe(width, height, 3);
    Memory picture = allocate(std::uint64_t{shape.pixels()} * 4);
    if (!TIFFReadRGBAImageOriented(tiff.get(), width, height,
                                   reinterpret_cast<std::uint32_t*>(picture.get()),
                                   ORIENTATION_TOPLEFT, 0))
      return false;
    RGBXToRGB(picture.get(), shape.pixels());
    SwapRedAndBlue({picture.get(), shape.bytes()}, 1, picture.get());
    outputs.hand_out(std::move(picture), shape);
    return true;
  });
}

bool DCMCompressBitmapBitsToJpegLossy8Bit(const void* top_row, int32_t quality, int32_t width,
                                          int32_t height, void* output, uint32_t* length) {
  *length = 0;
  if (!top_row || !output || width <= 0 || height <= 0) return false;
  return call(false, [&] {
    const std::vector<std::uint8_t> stream = CompressBitmapToJpegLossy8Bit(
        static_cast<const std::uint8_t*>(top_row), static_cast<std::uint32_t>(width),
        static_cast<std::uint32_t>(height), quality);
    // The caller has made room for the bitmap; tiny pictures can take more.
    if (stream.size() >
        std::uint64_t{3} * static_cast<std::uint32_t>(width) * static_cast<std::uint32_t>(height))
      return false;
    std::memcpy(output, stream.data(), stream.size());
    *length = static_cast<std::uint32_t>(stream.size());
    return true;
  });
}

void DcmBGRtoRGB(void* source, bool in_place, uint32_t rows, uint32_t row_stride, uint32_t columns,
                 void* target, uint16_t bits_allocated) {
  if (!source || (!target && !in_place)) return;
  const int sample_bytes = bits_allocated / 8 == 2 ? 2 : 1;
  const std::size_t row_bytes = std::size_t{columns} * 3 * static_cast<unsigned>(sample_bytes);
  auto* from = static_cast<std::uint8_t*>(source);
  auto* to = static_cast<std::uint8_t*>(target);
  for (std::uint32_t row = 0; row < rows; ++row, from += row_stride) {
    if (in_place && to && to != from) std::memcpy(to, from, row_stride);
    SwapRedAndBlue({from, row_bytes}, sample_bytes, in_place ? from : to);
    if (to) to += row_stride;
  }
}

bool DCMWritePGM(const void* pixels, int32_t columns, int32_t rows, const char* path) {
  if (!pixels || !path || columns < 0 || rows < 0) return false;
  return call(false, [&] {
    std::ofstream file(file_path(path), std::ios::binary);
    file << "P5\n" << columns << ' ' << rows << "\n255\n";
    file.write(static_cast<const char*>(pixels), std::streamsize{columns} * rows);
    file.close();
    return file.good();
  });
}
