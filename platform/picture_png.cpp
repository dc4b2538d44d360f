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

struct Density {
  double x = 0, y = 0;
};

// Goes through the chunks, which have a length, a name, content and a checksum. The library would
// clear memory for whatever length a chunk claims to have.
Density ReadChunks(std::string_view file) {
  constexpr std::size_t kSignature = 8, kAround = 12;
  Density density;
  for (std::size_t at = kSignature; at + kAround <= file.size();) {
    const std::string_view chunk = file.substr(at), name = chunk.substr(4, 4);
    const std::size_t length = Number(chunk);
    if (length > chunk.size() - kAround) {
      throw EInvalidPicture("The end of the picture is missing");
    }
    if (name == "IEND") break;
    if (name == "pHYs" && length == 9 && chunk[16] == 1) {  // else not in meters
      density = {Number(chunk.substr(8)) * kInch, Number(chunk.substr(12)) * kInch};
    }
    at += kAround + length;
  }
  return density;
}

}  // namespace

DecodedPicture DecodePng(std::span<const std::byte> file) {
  constexpr std::size_t kMostPixelsAByte = 8 * 1032;  // single bits, as far as they can be deflated
  const Density density = ReadChunks({reinterpret_cast<const char*>(file.data()), file.size()});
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
  picture.DpiX = density.x;
  picture.DpiY = density.y;
  return picture;
}

}  // namespace station
