#pragma once

#include <cstdint>
#include <filesystem>
#include <vector>

#include "platform/bitmap.h"

namespace station {

// A part of a file.
struct FileRange {
  std::uint64_t position = 0;
  std::uint64_t length = 0;
};

// Decodes one picture, from 0 in the order of showing, of the video that these parts of a file make
// up, scaled to this size. Throws std::runtime_error, which names the file.
Bitmap ReadVideoFrame(const std::filesystem::path& file, const std::vector<FileRange>& video,
                      int number, int width, int height);

}  // namespace station
