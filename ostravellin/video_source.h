#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "quennic.h"

namespace ostravellin {

// The bytes of a video as a stream, for libavformat. A copy has a place of its own.
class VideoSource {
 public:
  // All of a file. Throws std::runtime_error when there is none.
  explicit VideoSource(const std::string& file);
  // What a DICOM object holds, which has to stay. Throws std::runtime_error when that is no video.
  explicit VideoSource(_DcmFileFormatHnd* object);

  // Has another object give the rest of the same video; null: nobody, until the next call.
  void ReadFrom(_DcmFileFormatHnd* object);

  static int Read(void* source, std::uint8_t* buffer, int size);
  static std::int64_t Seek(void* source, std::int64_t offset, int whence);

 private:
  std::function<std::uint64_t(std::uint64_t place, void* buffer, std::uint64_t length)> read_;
  std::uint64_t size_ = 0;
  std::uint64_t place_ = 0;
};

}  // namespace ostravellin
