#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace ostravellin {

// A part of a file.
struct FileRange {
  std::uint64_t position = 0;
  std::uint64_t length = 0;

  bool operator==(const FileRange&) const = default;
};

// Decodes one picture, from 0 in the order of showing, of the video that these parts of a file make
// up: red, green and blue bytes, scaled to this size. The decoders of the last videos wait for the
// next call, so that the following pictures come at once. Throws std::runtime_error.
std::vector<std::uint8_t> DecodeVideoFrame(const std::string& file,
                                           const std::vector<FileRange>& video, int number,
                                           int width, int height);

}  // namespace ostravellin
