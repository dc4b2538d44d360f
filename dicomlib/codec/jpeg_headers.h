#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "dicomlib/codec/huffman.h"

namespace quennic {

// What a JPEG stream says before its first scan. It only tells: whether a decoder can do anything
// with it is the decoder's matter.
struct JpegHeaders {
  // Throws CodecError when the stream has no picture or ends before the first scan.
  explicit JpegHeaders(std::span<const std::uint8_t> stream);

  struct Component {
    std::uint8_t identifier;
    std::uint8_t sampling;  // 0x11: not subsampled
  };
  struct ScanComponent {
    std::uint8_t identifier;
    std::uint8_t table;  // number of its Huffman table (DC table in lossy streams)
  };

  bool lossless = false;
  int precision = 0;
  std::uint32_t rows = 0;
  std::uint32_t columns = 0;
  std::vector<Component> components;

  // Of the first scan.
  std::vector<ScanComponent> scan;
  int predictor = 0;
  int point_transform = 0;
  std::size_t restart_interval = 0;
  std::array<std::optional<HuffmanCode>, 4> codes;
  std::span<const std::uint8_t> scan_data;  // up to the end of the stream

 private:
  void read_segment(std::uint8_t marker, std::span<const std::uint8_t> segment);
  void read_tables(std::span<const std::uint8_t> segment);
  void read_frame(std::span<const std::uint8_t> segment);
  void read_scan(std::span<const std::uint8_t> segment);
};

}  // namespace quennic
