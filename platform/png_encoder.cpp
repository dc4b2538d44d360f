#include "platform/png_encoder.h"

#include <png.h>

#include <stdexcept>
#include <string>

namespace station {

std::vector<std::byte> CompressPng(const Bitmap& bitmap) {
  const ConstImageView view = bitmap.View();
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = view.width;
  image.height = view.height;
  image.format = bitmap.IsGray() ? PNG_FORMAT_GRAY : PNG_FORMAT_BGRA;
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(image);
  std::vector<std::byte> png(size);
  if (!png_image_write_to_memory(&image, png.data(), &size, 0, view.data, 0, nullptr)) {
    throw std::runtime_error("The picture can't be compressed: " + std::string(image.message));
  }
  png.resize(size);
  return png;
}

}  // namespace station
