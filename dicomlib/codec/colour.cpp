#include "dicomlib/codec/colour.h"

#include <algorithm>
#include <cstring>

namespace quennic {
namespace {

// Calls convert(a, b, c) for each pixel and writes the three samples it returns.
template <class Sample, class Convert>
void map_pixels(std::span<const std::uint8_t> pixels, std::uint8_t* output, Convert convert) {
  for (std::size_t i = 0; i + 3 * sizeof(Sample) <= pixels.size(); i += 3 * sizeof(Sample)) {
    std::array<Sample, 3> pixel;
    std::memcpy(pixel.data(), &pixels[i], sizeof pixel);
    pixel = convert(pixel);
    std::memcpy(output + i, pixel.data(), sizeof pixel);
  }
}

// Runs body with a value of the sample type; there are only two.
template <class Body>
void with_sample_type(int sample_bytes, Body body) {
  if (sample_bytes == 1)
    body(std::uint8_t{});
  else
    body(std::uint16_t{});
}

template <class Sample>
std::array<Sample, 3> ordered(int red, int green, int blue, ColourOrder order) {
  if (order == ColourOrder::kBlueFirst) std::swap(red, blue);
  return {static_cast<Sample>(red), static_cast<Sample>(green), static_cast<Sample>(blue)};
}

int clamp_to_byte(int value) {
  return std::clamp(value, 0, 255);
}

// ITU-R BT.601 over the full range, in 16.16 fixed point.
template <class Sample>
std::array<Sample, 3> ybr_to_rgb(int y, int cb, int cr, ColourOrder order) {
  cb = std::min(cb, 255) - 128;
  cr = std::min(cr, 255) - 128;
  const int red = y + ((91881 * cr + 32768) >> 16);
  const int green = y + ((-22554 * cb - 46802 * cr + 32768) >> 16);
  const int blue = y + ((116130 * cb + 32768) >> 16);
  return ordered<Sample>(clamp_to_byte(red), clamp_to_byte(green), clamp_to_byte(blue), order);
}

}  // namespace

void ConvertYBRToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColourOrder to) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    map_pixels<Sample>(pixels, pixels.data(), [to](const std::array<Sample, 3>& ybr) {
      return ybr_to_rgb<Sample>(ybr[0], ybr[1], ybr[2], to);
    });
  });
}

void ConvertRGBToYBR(std::span<const std::uint8_t> pixels, int sample_bytes, ColourOrder from,
                     std::uint8_t* output) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    map_pixels<Sample>(pixels, output, [from](const std::array<Sample, 3>& pixel) {
      const auto [r, g, b] =
          ordered<int>(std::min<int>(pixel[0], 255), std::min<int>(pixel[1], 255),
                       std::min<int>(pixel[2], 255), from);
      // Half a unit less than usual rounds the chrominance, so that 255 stays the highest value.
      constexpr int kMiddle = (128 << 16) + 32767;
      return std::array<Sample, 3>{
          static_cast<Sample>((19595 * r + 38470 * g + 7471 * b + 32768) >> 16),
          static_cast<Sample>((-11062 * r - 21712 * g + 32768 * b + kMiddle) >> 16),
          static_cast<Sample>((32768 * r - 27440 * g - 5328 * b + kMiddle) >> 16)};
    });
  });
}

void ConvertRCTToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColourOrder to) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    map_pixels<Sample>(pixels, pixels.data(), [to](const std::array<Sample, 3>& ybr) {
      const int green = ybr[0] - ((ybr[1] + ybr[2]) >> 2);
      return ordered<Sample>(ybr[2] + green, green, ybr[1] + green, to);
    });
  });
}

void ExpandYBR422ToRGB(std::span<const std::uint8_t> packed, int sample_bytes, ColourOrder to,
                       std::uint8_t* output) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    for (std::size_t i = 0; i + 4 * sizeof(Sample) <= packed.size(); i += 4 * sizeof(Sample)) {
      std::array<Sample, 4> pair;
      std::memcpy(pair.data(), &packed[i], sizeof pair);
      for (int p = 0; p < 2; ++p) {
        const auto pixel = ybr_to_rgb<Sample>(pair[p], pair[2], pair[3], to);
        std::memcpy(output, pixel.data(), sizeof pixel);
        output += sizeof pixel;
      }
    }
  });
}

void PlanarToInterleavedRGB(std::span<const std::uint8_t> planes, int sample_bytes, ColourOrder to,
                            std::uint8_t* output) {
  const std::size_t plane_bytes = planes.size() / 3;
  const std::uint8_t* first = planes.data();
  const std::uint8_t* second = first + plane_bytes;
  const std::uint8_t* third = second + plane_bytes;
  if (to == ColourOrder::kBlueFirst) std::swap(first, third);
  with_sample_type(sample_bytes, [&](auto sample) {
    constexpr std::size_t kSize = sizeof sample;
    for (std::size_t i = 0; i + kSize <= plane_bytes; i += kSize, output += 3 * kSize) {
      std::memcpy(output, first + i, kSize);
      std::memcpy(output + kSize, second + i, kSize);
      std::memcpy(output + 2 * kSize, third + i, kSize);
    }
  });
}

void SwapRedAndBlue(std::span<const std::uint8_t> pixels, int sample_bytes, std::uint8_t* output) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    map_pixels<Sample>(pixels, output, [](const std::array<Sample, 3>& pixel) {
      return std::array<Sample, 3>{pixel[2], pixel[1], pixel[0]};
    });
  });
}

void ExtractFirstByteOfSamples(std::span<const std::uint8_t> samples, int sample_bytes,
                               std::uint8_t* output) {
  for (std::size_t i = 0; i < samples.size() / sample_bytes; ++i)
    output[i] = samples[i * sample_bytes];
}

void WidenSamples(std::span<std::uint8_t> samples) {
  for (std::size_t i = samples.size() / 2; i-- > 0;) {
    samples[2 * i + 1] = 0;
    samples[2 * i] = samples[i];
  }
}

void RGBXToRGB(std::uint8_t* pixels, std::size_t count) {
  for (std::size_t i = 1; i < count; ++i) std::memmove(pixels + 3 * i, pixels + 4 * i, 3);
}

void FlipRowsVertically(std::span<std::uint8_t> image, std::size_t row_bytes) {
  if (row_bytes == 0) return;
  auto top = image.begin();
  auto bottom = top + image.size() / row_bytes * row_bytes;
  for (; bottom - top >= static_cast<std::ptrdiff_t>(2 * row_bytes); top += row_bytes) {
    bottom -= row_bytes;
    std::swap_ranges(top, top + row_bytes, bottom);
  }
}

bool IsMostlyGray(std::span<const std::uint8_t> pixels) {
  const std::size_t count = pixels.size() / 3;
  std::size_t coloured = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint8_t* p = &pixels[3 * i];
    coloured += ((p[0] ^ p[1]) | (p[1] ^ p[2])) >> 6 != 0;
  }
  return coloured * 100 < count;
}

}  // namespace quennic
