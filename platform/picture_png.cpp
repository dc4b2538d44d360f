#include <png.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <string_view>
#include <vector>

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
      density = {std::round(Number(chunk.substr(8)) * kInch),
                 std::round(Number(chunk.substr(12)) * kInch)};
    }
    at += kAround + length;
  }
  return density;
}

// libpng spoils every other row of an interlaced picture with 16 bits a sample, unless it gives
// linear values, multiplied by their opacity.
bool ReadDeepInterlaced(png_image& png, std::span<std::byte> pixels) {
  constexpr double kGamma = 0.45455;  // that the library takes for sRGB
  static const auto& from_linear = *new std::vector<std::byte>([] {
    std::vector<std::byte> table(65536);
    for (std::size_t i = 0; i < table.size(); ++i) {
      table[i] = std::byte(std::lrint(255 * std::pow(i / 65535.0, kGamma)));
    }
    return table;
  }());
  png.format = PNG_FORMAT_LINEAR_RGB_ALPHA | PNG_FORMAT_FLAG_BGR;
  std::vector<png_uint_16> linear(PNG_IMAGE_SIZE(png) / sizeof(png_uint_16));
  if (!png_image_finish_read(&png, nullptr, linear.data(), 0, nullptr)) return false;
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    const png_uint_16* pixel = &linear[i / 3 * 4];
    const int on_white = pixel[i % 3] + 65535 - pixel[3];
    pixels[i] = from_linear[std::min(on_white, 65535)];
  }
  return true;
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
  constexpr std::size_t kInterlace = 28;
  const bool is_deep = png.format & PNG_FORMAT_FLAG_LINEAR;
  png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // deep pictures are no lighter than others
  bool is_read;
  if (is_deep && file[kInterlace] != std::byte(0)) {
    is_read = ReadDeepInterlaced(png, picture.Pixels);
  } else {
    png.format = PNG_FORMAT_BGR;
    const png_color white{255, 255, 255};
    is_read = png_image_finish_read(&png, &white, picture.Pixels.data(), 0, nullptr);
  }
  if (!is_read) throw EInvalidPicture(png.message);
  picture.DpiX = density.x;
  picture.DpiY = density.y;
  return picture;
}

}  // namespace station
