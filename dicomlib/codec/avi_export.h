#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "dicomlib/data_object.h"

namespace quennic {

struct AviOptions {
  // Gray levels by stored value, read as unsigned; only for monochrome images.
  std::span<const std::uint16_t> lookup_table;
  std::uint32_t last_frame = 1;
  double frame_time_ms = 40;
  double pixel_aspect_ratio = 1;  // above 1 the picture gets narrower, below lower
};

// Writes the first frames of an image as a movie. Frames that are missing are left out; one that
// cannot be decoded ends the export. Throws; then there is no file.
void export_avi(DataObject& object, const std::string& path, const AviOptions& options);

// For each of `target` columns (or rows) of a narrower picture, the one of `source` that it shows:
// a few are cut off at both edges, the rest is left out evenly. `target` must not be above
// `source`.
std::vector<std::size_t> kept_positions(std::size_t source, std::size_t target);

}  // namespace quennic
