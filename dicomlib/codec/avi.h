#pragma once

#include <cstddef>
#include <cstdint>
#include <fstream>
#include <span>
#include <string>
#include <vector>

namespace quennic {

// A movie of uncompressed 24-bit bitmaps: an AVI file with one video stream. Its rows lie bottom-up
// and take a multiple of four bytes.
class AviWriter {
 public:
  // Creates the file. Throws std::system_error with its name when that fails.
  AviWriter(std::string path, std::uint32_t columns, std::uint32_t rows, double frame_time_ms);

  // Deletes the file unless it was finished.
  ~AviWriter();
  AviWriter(const AviWriter&) = delete;
  AviWriter& operator=(const AviWriter&) = delete;

  std::size_t row_bytes() const { return row_bytes_; }
  std::size_t frame_bytes() const { return row_bytes_ * rows_; }

  // Appends a frame of frame_bytes(). Throws when the disk is full or the file would pass the 4 GB
  // that its format can hold.
  void write(std::span<const std::uint8_t> frame);

  // Completes headers and index; nothing can be written afterwards.
  void finish();

 private:
  std::vector<std::uint8_t> headers() const;
  void write_bytes(std::span<const std::uint8_t> bytes);

  std::string path_;
  std::uint32_t columns_;
  std::uint32_t rows_;
  std::size_t row_bytes_;
  std::uint32_t frame_time_ms_;
  std::uint32_t frames_ = 0;
  std::ofstream file_;
  bool finished_ = false;
};

}  // namespace quennic
