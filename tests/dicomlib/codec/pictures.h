#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {

// A picture with flat areas, slopes, noise and hard edges, in samples of `bits` bits.
inline std::vector<std::uint8_t> picture(const FrameShape& shape, int bits, unsigned seed = 1) {
  std::mt19937 random(seed);
  std::vector<std::uint8_t> pixels(shape.bytes());
  const std::uint32_t highest = (1u << bits) - 1;
  std::size_t at = 0;
  for (std::uint32_t y = 0; y < shape.rows; ++y) {
    for (std::uint32_t x = 0; x < shape.columns; ++x) {
      for (std::uint32_t s = 0; s < shape.samples; ++s, at += shape.sample_bytes) {
        std::uint32_t value = 0;
        if (x * 4 > shape.columns) value = highest * (x + y + s) / (shape.columns + shape.rows + 2);
        if (x * 2 > shape.columns) value += random() % (highest / 32 + 1);
        if ((x / 8 + y / 8) % 17 == 0) value = highest;
        value = std::min(value, highest);
        std::memcpy(&pixels[at], &value, shape.sample_bytes);
      }
    }
  }
  return pixels;
}

}  // namespace quennic
