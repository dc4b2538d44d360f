#include <png.h>
#include <turbojpeg.h>

#include <array>
#include <cstring>
#include <exception>
#include <fstream>
#include <memory>
#include <stdexcept>
#include <string_view>

#include "include/ostravellin.h"
#include "ostravellin/video_decoder.h"
#include "quennic.h"

namespace ostravellin {
namespace {

// Where the video lies in the file. A long one comes in several fragments; each but the first is
// told here by its tag and length.
std::vector<FileRange> FindVideo(const char* path) {
  std::uint32_t count = 0;
  DCMGetLengthAndOffsetPixelsData(path, 0, nullptr, nullptr, &count);
  std::vector<std::uint64_t> lengths(count), positions(count);
  std::uint64_t *first_length = lengths.data(), *first_position = positions.data();
  if (!DCMGetLengthAndOffsetPixelsData(path, count, &first_length, &first_position, &count)) {
    throw std::runtime_error("No video");
  }

  constexpr std::array<unsigned char, 4> kFragment = {0xFE, 0xFF, 0x00, 0xE0};
  std::vector<FileRange> video = {{positions[0], lengths[0]}};
  std::ifstream file(path, std::ios::binary);
  for (;;) {
    const std::uint64_t next = video.back().position + video.back().length;
    std::array<unsigned char, 8> header;
    file.seekg(static_cast<std::streamoff>(next));
    if (!file.read(reinterpret_cast<char*>(header.data()), header.size()) ||
        std::memcmp(header.data(), kFragment.data(), kFragment.size()) != 0) {
      return video;
    }
    const std::uint64_t length =
        header[4] | header[5] << 8 | header[6] << 16 | std::uint64_t(header[7]) << 24;
    video.push_back({next + header.size(), length});
  }
}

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
  if (!file_name || !mime_type || !buffer || !size || *size < 0 || frame_number < 0 || width < 1 ||
      height < 1 || width > kLargest || height > kLargest || bytes_per_pixel != 3 || quality < 1 ||
      quality > 100) {
    return false;
  }
  try {
    const auto pixels =
        DecodeVideoFrame(file_name, FindVideo(file_name), frame_number, width, height);
    const std::size_t written = std::string_view(mime_type) == "image/png"
                                    ? WritePng(pixels, width, height, buffer, *size)
                                    : WriteJpeg(pixels, width, height, quality, buffer, *size);
    *size = static_cast<int32_t>(written);
    return written > 0;
  } catch (const std::exception&) {
    return false;
  }
}
