#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "dicomlib/codec/colour.h"

class DcmItem;

namespace quennic {

// The colours of a PALETTE COLOR image, read once and then used for all of its frames, from any
// thread.
class Palette {
 public:
  // Reads the look-up tables of a dataset, plain or segmented; null when it lacks one of them. A
  // table that holds less than it declares ends with its last entry.
  static std::shared_ptr<const Palette> read(DcmItem& dataset);

  // Turns indices of one or two bytes into three-byte colour pixels.
  void ConvertPaletteColorToRGB(std::span<const std::uint8_t> indices, int index_bytes,
                                ColourOrder to, std::uint8_t* output) const;

 private:
  // What lies outside the mapped range takes its first or last colour.
  std::uint32_t first_ = 0;
  std::vector<std::array<std::uint8_t, 3>> colours_;
};

}  // namespace quennic
