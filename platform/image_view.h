#pragma once

#include <algorithm>
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "platform/vcl_types.h"

namespace station {

// Samples of 8 or 16 bits that somebody else owns: channels interleaved, rows `step` bytes apart.
template <class Byte>
struct BasicImageView {
  Byte* data = nullptr;
  int width = 0;
  int height = 0;
  int channels = 1;
  int depth = 8;
  std::ptrdiff_t step = 0;

  int PixelBytes() const { return channels * depth / 8; }
  bool IsEmpty() const { return width <= 0 || height <= 0; }

  template <class Sample>
  auto* Row(int y) const {
    using Element = std::conditional_t<std::is_const_v<Byte>, const Sample, Sample>;
    assert(y >= 0 && y < height);
    return reinterpret_cast<Element*>(data + y * step);
  }

  // The part of the rectangle that lies in the image.
  BasicImageView Region(const TRect& rect) const {
    BasicImageView region = *this;
    const int left = std::clamp(rect.Left, 0, width), top = std::clamp(rect.Top, 0, height);
    region.width = std::clamp(rect.Right, left, width) - left;
    region.height = std::clamp(rect.Bottom, top, height) - top;
    region.data += top * step + static_cast<std::ptrdiff_t>(left) * PixelBytes();
    return region;
  }

  operator BasicImageView<const std::byte>() const requires(!std::is_const_v<Byte>) {
    return {data, width, height, channels, depth, step};
  }
};

using ImageView = BasicImageView<std::byte>;
using ConstImageView = BasicImageView<const std::byte>;

}  // namespace station
