#include "ostravellin/video_source.h"

#include <algorithm>
#include <utility>

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
}

namespace ostravellin {

VideoSource::VideoSource(std::string file, std::vector<FileRange> parts)
    : path_(std::move(file)), parts_(std::move(parts)) {
  for (const FileRange& part : parts_) size_ += part.length;
}

int VideoSource::Read(void* source, std::uint8_t* buffer, int size) {
  return static_cast<VideoSource*>(source)->Read(buffer, size);
}

std::int64_t VideoSource::Seek(void* source, std::int64_t offset, int whence) {
  auto& self = *static_cast<VideoSource*>(source);
  const auto size = static_cast<std::int64_t>(self.size_);
  switch (whence & ~AVSEEK_FORCE) {
    case AVSEEK_SIZE:
      return size;
    case SEEK_CUR:
      offset += static_cast<std::int64_t>(self.place_);
      break;
    case SEEK_END:
      offset += size;
  }
  if (offset < 0 || offset > size) return AVERROR(EINVAL);
  self.place_ = static_cast<std::uint64_t>(offset);
  return offset;
}

int VideoSource::Read(std::uint8_t* buffer, int size) {
  std::uint64_t begin = 0;
  for (const FileRange& part : parts_) {
    if (place_ < begin + part.length) {
      const std::uint64_t skipped = place_ - begin;
      const auto count = std::min<std::uint64_t>(size, part.length - skipped);
      file_.clear();
      file_.seekg(static_cast<std::streamoff>(part.position + skipped));
      file_.read(reinterpret_cast<char*>(buffer), static_cast<std::streamsize>(count));
      place_ += file_.gcount();
      return file_.gcount() ? static_cast<int>(file_.gcount()) : AVERROR_EOF;
    }
    begin += part.length;
  }
  return AVERROR_EOF;
}

}  // namespace ostravellin
