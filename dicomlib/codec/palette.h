#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "dicomlib/codec/color.h"

class DcmItem;

namespace quennic {

// The colors of a PALETTE COLOR image, read once and then used for all of its frames, from any
// thread.
class Palette {
 public:
  // Reads the look-up tables of a dataset, plain or segmented; null when it lacks one of them. A
  // table that holds less than it declares ends with its last entry.
  static std::shared_ptr<const Palette> read(DcmItem& dataset);

  // Turns indices of one or two bytes into three-byte color pixels.
  void ConvertPaletteColorToRGB(std::span<const std::uint8_t> indices, int index_bytes,
                                ColorOrder to, std::uint8_t* output) const;

 private:
  // What lies outside the mapped range takes its first or last color.
  std::uint32_t first_ = 0;
  bool begins_below_zero_ = false;  // then `first_` and all indices are raised by 32768
  std::vector<std::array<std::uint8_t, 3>> colors_;
};

}  // namespace quennic
