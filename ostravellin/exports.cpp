#include <png.h>
#include <turbojpeg.h>

#include <array>
#include <cstring>
#include <exception>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string_view>

#include "ostravellin.h"
#include "ostravellin/media_error.h"
#include "ostravellin/stored_video.h"
#include "ostravellin/video_source.h"

namespace ostravellin {
namespace {

// Both answer the size of the picture, 0 when the buffer is too small for it.
std::size_t WritePng(const std::vector<std::uint8_t>& pixels, int width, int height, void* buffer,
                     std::size_t capacity) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = width;
  image.height = height;
  image.format = PNG_FORMAT_RGB;
  png_alloc_size_t size = capacity;
  return png_image_write_to_memory(&image, buffer, &size, 0, pixels.data(), 0, nullptr) ? size : 0;
}

std::size_t WriteJpeg(const std::vector<std::uint8_t>& pixels, int width, int height, int quality,
                      void* buffer, std::size_t capacity) {
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  std::vector<unsigned char> jpeg(tjBufSize(width, height, TJSAMP_420));
  unsigned char* bytes = jpeg.data();
  unsigned long size = jpeg.size();
  if (tjCompress2(encoder.get(), pixels.data(), width, 0, height, TJPF_RGB, &bytes, &size,
                  TJSAMP_420, quality, TJFLAG_NOREALLOC) != 0 ||
      size > capacity) {
    return 0;
  }
  std::memcpy(buffer, bytes, size);
  return size;
}

}  // namespace
}  // namespace ostravellin

bool DCMTranscodeGetFrame(const char* file_name, int32_t frame_number, int32_t height,
                          int32_t width, int32_t bytes_per_pixel, int32_t quality,
                          const char* mime_type, void* buffer, int32_t* size) {
  using namespace ostravellin;
  constexpr int kLargest = 16384;
  return Try([&] {
    if (!file_name || !mime_type || !buffer || !size || *size < 0 || frame_number < 0 ||
        width < 1 || height < 1 || width > kLargest || height > kLargest || bytes_per_pixel != 3 ||
        quality < 1 || quality > 100) {
      throw std::invalid_argument("No frame is asked for");
    }
    const auto pixels =
        DecodeVideoFrame(file_name, FindVideo(file_name), frame_number, width, height);
    const std::size_t written = std::string_view(mime_type) == "image/png"
                                    ? WritePng(pixels, width, height, buffer, *size)
                                    : WriteJpeg(pixels, width, height, quality, buffer, *size);
    *size = static_cast<int32_t>(written);
    if (written == 0) throw std::length_error("The buffer is too small for the frame");
  });
}

bool DCMExtractMediaFile(const char* file_name, const char* media_file) {
  using namespace ostravellin;
  return Try([&] {
    VideoSource source(file_name, FindVideo(file_name));
    source.Open();
    std::ofstream file(media_file, std::ios::binary);
    std::vector<std::uint8_t> buffer(1 << 20);
    int length = 0;
    while ((length = VideoSource::Read(&source, buffer.data(), std::ssize(buffer))) > 0) {
      file.write(reinterpret_cast<const char*>(buffer.data()), length);
    }
    if (!file.flush()) throw std::runtime_error(std::string(media_file) + " can't be written");
  });
}
