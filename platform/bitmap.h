#pragma once

#include <cstdint>
#include <vector>

#include "platform/image_view.h"

namespace station {

// A picture as screens and encoders take it: 32 bits a pixel (blue, green, red, 255), top row
// first.
class Bitmap {
 public:
  Bitmap() = default;
  // Every pixel in this gray.
  Bitmap(int width, int height, std::uint8_t gray = 0)
      : width_(width), height_(height), pixels_(std::size_t(width) * height, Gray(gray)) {}

  int Width() const { return width_; }
  int Height() const { return height_; }
  bool IsEmpty() const { return pixels_.empty(); }

  std::uint32_t* Row(int y) { return pixels_.data() + std::size_t(y) * width_; }
  const std::uint32_t* Row(int y) const { return pixels_.data() + std::size_t(y) * width_; }

  ImageView View() {
    return {reinterpret_cast<std::byte*>(pixels_.data()), width_, height_, 4, 8, width_ * 4};
  }
  ConstImageView View() const { return const_cast<Bitmap*>(this)->View(); }

  static constexpr std::uint32_t Gray(std::uint8_t gray) { return 0xFF000000u | gray * 0x010101u; }

 private:
  int width_ = 0;
  int height_ = 0;
  std::vector<std::uint32_t> pixels_;
};

}  // namespace station
