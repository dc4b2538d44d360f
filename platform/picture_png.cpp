#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <string_view>

#include "platform/picture_formats.h"

namespace station {
namespace {

std::uint32_t Number(std::string_view bytes) {
  return png_get_uint_32(reinterpret_cast<png_const_bytep>(bytes.data()));
}

// Chunks have a length, a name, content and a checksum.
void ReadDensity(std::string_view file, DecodedPicture& picture) {
  constexpr std::size_t kSignature = 8, kAround = 12;
  for (std::size_t at = kSignature; at + kAround <= file.size();) {
    const std::string_view chunk = file.substr(at);
    if (chunk.substr(4).starts_with("IDAT")) return;
    if (chunk.substr(4).starts_with("pHYs") && chunk.size() >= kAround + 9) {
      if (chunk[16] != 1) return;  // else per meter
      picture.DpiX = Number(chunk.substr(8)) * kInch;
      picture.DpiY = Number(chunk.substr(12)) * kInch;
      return;
    }
    at += kAround + Number(chunk);
  }
}

}  // namespace

DecodedPicture DecodePng(std::span<const std::byte> file) {
  constexpr std::size_t kMostPixelsAByte = 8 * 1032;  // single bits, as far as they can be deflated
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  const std::unique_ptr<png_image, decltype(&png_image_free)> owner(&png, &png_image_free);
  if (!png_image_begin_read_from_memory(&png, file.data(), file.size())) {
    throw EInvalidPicture(png.message);
  }
  if (std::size_t{png.width} * png.height / kMostPixelsAByte > file.size()) {
    throw EInvalidPicture("A picture larger than its file can hold");
  }
  DecodedPicture picture = MakePicture(png.width, png.height);
  png.format = PNG_FORMAT_BGR;
  png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // deep pictures are no lighter than others
  const png_color white{255, 255, 255};
  if (!png_image_finish_read(&png, &white, picture.Pixels.data(), 0, nullptr)) {
    throw EInvalidPicture(png.message);
  }
  ReadDensity({reinterpret_cast<const char*>(file.data()), file.size()}, picture);
  return picture;
}

}  // namespace station
