/*
 * Lets libavformat read a video from a plain file or out of a DICOM object through the same two
 * callbacks. The constructors set the size and a function that reads bytes from a given place.
 * Read and Seek get the VideoSource as an untyped pointer and share its place: Seek only moves it,
 * and the next Read fetches from there.
 */
#include "ostravellin/video_source.h"

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <memory>
#include <stdexcept>

extern "C" {
#include <libavformat/avio.h>
#include <libavutil/error.h>
}

namespace ostravellin {

VideoSource::VideoSource(const std::string& path) : size_(std::filesystem::file_size(path)) {
  // Shared, because std::function has to be copyable and a stream is not. Copies can use one
  // stream, as each read seeks first.
  const auto file = std::make_shared<std::ifstream>(path, std::ios::binary);
  if (!*file) throw std::runtime_error("The file " + path + " can't be read");
  read_ = [file](std::uint64_t place, void* buffer, std::uint64_t length) {
    // A read that ran into the end leaves the stream failed, and seekg would then do nothing.
    file->clear();
    file->seekg(static_cast<std::streamoff>(place));
    file->read(static_cast<char*>(buffer), static_cast<std::streamsize>(length));
    return static_cast<std::uint64_t>(file->gcount());
  };
}

VideoSource::VideoSource(_DcmFileFormatHnd* object) {
  QuennicVideo video;
  if (!DCMDescribeVideo(object, &video)) throw std::runtime_error("The object holds no video");
  size_ = video.length;
  ReadFrom(object);
}

// Size and place stay, so reading goes on at the same byte.
void VideoSource::ReadFrom(_DcmFileFormatHnd* object) {
  read_ = [object](std::uint64_t place, void* buffer, std::uint64_t length) {
    return DCMReadVideo(object, place, buffer, length);
  };
}

int VideoSource::Read(void* source, std::uint8_t* buffer, int size) {
  auto& self = *static_cast<VideoSource*>(source);
  const std::uint64_t count = self.read_(self.place_, buffer, size);
  self.place_ += count;
  if (count > 0) return static_cast<int>(count);
  // No bytes before the stated end are an error, not the end of the video.
  return self.place_ < self.size_ ? AVERROR(EIO) : AVERROR_EOF;
}

std::int64_t VideoSource::Seek(void* source, std::int64_t offset, int whence) {
  auto& self = *static_cast<VideoSource*>(source);
  const auto size = static_cast<std::int64_t>(self.size_);
  // AVSEEK_FORCE is a flag that may be added to any of the modes. SEEK_SET needs no case: its
  // offset is already the place.
  switch (whence & ~AVSEEK_FORCE) {
    case AVSEEK_SIZE:
      return size;
    case SEEK_CUR:
      offset += static_cast<std::int64_t>(self.place_);
      break;
    case SEEK_END:
      offset += size;
  }
  // The end itself is allowed. A refused seek leaves the place unchanged.
  if (offset < 0 || offset > size) return AVERROR(EINVAL);
  self.place_ = static_cast<std::uint64_t>(offset);
  return offset;
}

}  // namespace ostravellin
