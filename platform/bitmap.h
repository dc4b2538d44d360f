#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "platform/image_view.h"
#include "platform/pixel_buffer.h"

namespace station {

// A picture as screens and encoders take it, top row first: gray bytes, or 32 bits a pixel (blue,
// green, red, 255).
class Bitmap {
 public:
  enum class Format { Gray = 1, Color = 4 };

  Bitmap() = default;
  // To be drawn on, or filled.
  Bitmap(int width, int height, Format format)
      : width_(width),
        height_(height),
        format_(format),
        pixels_(std::size_t(width) * height * static_cast<int>(format)) {}

  void Fill(std::uint8_t gray) {
    if (IsGray()) {
      std::ranges::fill(pixels_, std::byte(gray));
    } else {
      std::fill_n(reinterpret_cast<std::uint32_t*>(pixels_.data()), pixels_.size() / 4,
                  FromGray(gray));
    }
  }

  int Width() const { return width_; }
  int Height() const { return height_; }
  bool IsGray() const { return format_ == Format::Gray; }

  ImageView View() {
    const int channels = static_cast<int>(format_);
    return {pixels_.data(), width_, height_, channels, 8, std::ptrdiff_t(width_) * channels};
  }
  ConstImageView View() const { return const_cast<Bitmap*>(this)->View(); }

  // In the color format, whatever its own.
  std::uint32_t Pixel(int x, int y) const {
    return IsGray() ? FromGray(View().Row<std::uint8_t>(y)[x]) : View().Row<std::uint32_t>(y)[x];
  }

  // The brightness of a pixel in the color format.
  static constexpr std::uint8_t ToGray(std::uint32_t pixel) {
    const std::uint32_t blue = pixel & 0xFF, green = pixel >> 8 & 0xFF, red = pixel >> 16 & 0xFF;
    return static_cast<std::uint8_t>((29 * blue + 150 * green + 77 * red) >> 8);
  }

  static constexpr std::uint32_t FromGray(std::uint8_t gray) {
    return 0xFF000000u | gray * 0x010101u;
  }

 private:
  int width_ = 0;
  int height_ = 0;
  Format format_ = Format::Gray;
  PixelBuffer pixels_;
};

}  // namespace station
