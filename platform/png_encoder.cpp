#include "platform/png_encoder.h"

#include <png.h>

#include <cstdint>
#include <stdexcept>
#include <string>

namespace station {

std::vector<std::byte> CompressPng(const Bitmap& bitmap) {
  std::vector<std::uint8_t> colors;  // the fourth byte of a pixel is none of its colors
  colors.reserve(std::size_t(bitmap.Width()) * bitmap.Height() * 3);
  for (int y = 0; y < bitmap.Height(); ++y) {
    for (int x = 0; x < bitmap.Width(); ++x) {
      const std::uint32_t pixel = bitmap.Pixel(x, y);
      for (const int shift : {0, 8, 16}) colors.push_back(pixel >> shift & 0xFF);
    }
  }
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = bitmap.Width();
  image.height = bitmap.Height();
  image.format = PNG_FORMAT_BGR;
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::vector<std::byte> png(size);
  if (!png_image_write_to_memory(&image, png.data(), &size, 0, colors.data(), 0, nullptr)) {
    throw std::runtime_error("The picture can't be compressed: " + std::string(image.message));
  }
  png.resize(size);
  return png;
}

}  // namespace station
