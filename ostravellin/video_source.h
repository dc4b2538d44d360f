#pragma once

#include <cstdint>
#include <fstream>
#include <string>
#include <vector>

#include "ostravellin/video_decoder.h"

namespace ostravellin {

// The parts of a file as one stream, for libavformat. The file is open only between Open() and
// Close(): a decoder that waits must not keep a volume busy.
class VideoSource {
 public:
  VideoSource(std::string file, std::vector<FileRange> parts);

  // The same stream with a place of its own.
  VideoSource Another() const { return VideoSource(path_, parts_); }

  void Open() { file_.open(path_, std::ios::binary); }
  void Close() { file_.close(); }

  static int Read(void* source, std::uint8_t* buffer, int size);
  static std::int64_t Seek(void* source, std::int64_t offset, int whence);

 private:
  int Read(std::uint8_t* buffer, int size);

  std::string path_;
  std::vector<FileRange> parts_;
  std::ifstream file_;
  std::uint64_t size_ = 0;
  std::uint64_t place_ = 0;
};

}  // namespace ostravellin
