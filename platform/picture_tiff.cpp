#include <tiffio.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <string>

#include "platform/picture_formats.h"

namespace station {
namespace {

constexpr tmsize_t kMostMemory = 1 << 30;  // for one block of pixels

// A file in memory, with the reason of the first failure. The library calls these functions.
class Source {
 public:
  explicit Source(std::span<const std::byte> file) : file_(file), tiff_(nullptr, TIFFClose) {
    const std::unique_ptr<TIFFOpenOptions, void (*)(TIFFOpenOptions*)> options(
        TIFFOpenOptionsAlloc(), TIFFOpenOptionsFree);
    TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), kMostMemory);
    TIFFOpenOptionsSetErrorHandlerExtR(options.get(), NoteError, this);
    TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreWarning, nullptr);
    tiff_.reset(TIFFClientOpenExt("picture", "rm", this, Read, Write, Seek, Close, Size, nullptr,
                                  nullptr, options.get()));
    if (!tiff_) Fail();
  }
  Source(const Source&) = delete;

  TIFF* Tiff() const { return tiff_.get(); }
  [[noreturn]] void Fail() const {
    throw EInvalidPicture(error_.empty() ? "The TIFF is damaged" : error_);
  }

 private:
  static Source& Of(thandle_t handle) { return *static_cast<Source*>(handle); }
  static int NoteError(TIFF*, void* source, const char*, const char* format, va_list arguments) {
    char text[512];
    std::vsnprintf(text, sizeof text, format, arguments);
    if (Of(source).error_.empty()) Of(source).error_ = text;
    return 1;
  }
  static int IgnoreWarning(TIFF*, void*, const char*, const char*, va_list) { return 1; }

  static tmsize_t Read(thandle_t handle, void* target, tmsize_t length) {
    Source& source = Of(handle);
    const std::size_t begin = std::min<std::uint64_t>(source.position_, source.file_.size());
    const std::size_t count = std::min<std::size_t>(length, source.file_.size() - begin);
    if (count) std::memcpy(target, source.file_.data() + begin, count);
    source.position_ += count;
    return static_cast<tmsize_t>(count);
  }
  static tmsize_t Write(thandle_t, void*, tmsize_t) { return -1; }
  static toff_t Seek(thandle_t handle, toff_t offset, int from) {
    Source& source = Of(handle);
    const toff_t base = from == SEEK_CUR   ? source.position_
                        : from == SEEK_END ? source.file_.size()
                                           : 0;
    return source.position_ = base + offset;
  }
  static int Close(thandle_t) { return 0; }
  static toff_t Size(thandle_t handle) { return Of(handle).file_.size(); }

  std::span<const std::byte> file_;
  toff_t position_ = 0;
  std::string error_;
  std::unique_ptr<TIFF, void (*)(TIFF*)> tiff_;
};

void ReadDensity(TIFF* tiff, DecodedPicture& picture) {
  float x = 0, y = 0;
  std::uint16_t unit = RESUNIT_INCH;
  TIFFGetFieldDefaulted(tiff, TIFFTAG_RESOLUTIONUNIT, &unit);
  if (unit == RESUNIT_NONE || !TIFFGetField(tiff, TIFFTAG_XRESOLUTION, &x) ||
      !TIFFGetField(tiff, TIFFTAG_YRESOLUTION, &y) || !(x > 0 && y > 0)) {
    return;
  }
  const double factor = unit == RESUNIT_CENTIMETER ? 2.54 : 1;
  picture.DpiX = x * factor;
  picture.DpiY = y * factor;
}

}  // namespace

int CountTiffPages(std::span<const std::byte> file) {
  return TIFFNumberOfDirectories(Source(file).Tiff());
}

DecodedPicture DecodeTiff(std::span<const std::byte> file, int page) {
  const Source source(file);
  TIFF* const tiff = source.Tiff();
  std::uint32_t width = 0, height = 0;
  if (!TIFFSetDirectory(tiff, static_cast<tdir_t>(page)) ||
      !TIFFGetField(tiff, TIFFTAG_IMAGEWIDTH, &width) ||
      !TIFFGetField(tiff, TIFFTAG_IMAGELENGTH, &height)) {
    source.Fail();
  }
  std::uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetFieldDefaulted(tiff, TIFFTAG_ORIENTATION, &orientation);
  DecodedPicture picture = MakePicture(width, height, 4);
  if (!TIFFReadRGBAImageOriented(tiff, width, height,
                                 reinterpret_cast<std::uint32_t*>(picture.Pixels.data()),
                                 /*as it is stored=*/orientation, /*stop_on_error=*/1)) {
    source.Fail();
  }
  // Red, green, blue and opacity; colors are darkened by the latter.
  const std::size_t pixels = std::size_t{width} * height;
  std::byte* to = picture.Pixels.data();
  for (std::size_t i = 0; i < pixels; ++i, to += 3) {
    const std::byte* from = &picture.Pixels[i * 4];
    const int behind = 255 - std::to_integer<int>(from[3]);
    const auto on_white = [&](std::byte color) {
      return std::byte(std::min(std::to_integer<int>(color) + behind, 255));
    };
    const std::byte blue = on_white(from[2]), green = on_white(from[1]), red = on_white(from[0]);
    to[0] = blue, to[1] = green, to[2] = red;
  }
  picture.Samples = 3;
  picture.Pixels.resize(pixels * 3);
  ReadDensity(tiff, picture);
  TurnUpright(picture, orientation);
  return picture;
}

}  // namespace station
