#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>

namespace quennic {

// How the samples of one native frame lie in memory: pixel by pixel, the samples of a pixel side by
// side, those of several bytes little-endian, rows without padding.
struct FrameShape {
  std::uint32_t columns = 0;
  std::uint32_t rows = 0;
  std::uint32_t samples = 1;  // per pixel
  std::uint32_t sample_bytes = 1;

  std::size_t pixels() const { return std::size_t{columns} * rows; }
  std::size_t row_bytes() const { return std::size_t{columns} * samples * sample_bytes; }
  std::size_t bytes() const { return row_bytes() * rows; }
  bool operator==(const FrameShape&) const = default;
};

// A frame that cannot be decoded or encoded; the text says why.
class CodecError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

}  // namespace quennic
