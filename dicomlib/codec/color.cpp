#include "dicomlib/codec/color.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string>

#include "dicomlib/codec/frame_shape.h"

namespace quennic {
namespace {

// The samples of one pixel. Plain numbers, because arrays of bytes would go through memory.
struct Pixel {
  int a, b, c;
};

template <class Sample>
int load(const std::uint8_t* from) {
  Sample sample;
  std::memcpy(&sample, from, sizeof sample);
  return sample;
}

template <class Sample>
void store(Pixel pixel, std::uint8_t* to) {
  const Sample a = static_cast<Sample>(pixel.a);
  const Sample b = static_cast<Sample>(pixel.b);
  const Sample c = static_cast<Sample>(pixel.c);
  std::memcpy(to, &a, sizeof a);
  std::memcpy(to + sizeof a, &b, sizeof b);
  std::memcpy(to + 2 * sizeof a, &c, sizeof c);
}

// Runs body with a value of the sample type.
template <class Body>
void with_sample_type(int sample_bytes, Body body) {
  switch (sample_bytes) {
    case 1:
      return body(std::uint8_t{});
    case 2:
      return body(std::uint16_t{});
    case 4:
      return body(std::uint32_t{});
    default:
      throw CodecError("samples of " + std::to_string(sample_bytes) + " bytes");
  }
}

template <class Convert>
void map_pixels(std::span<const std::uint8_t> pixels, int sample_bytes, std::uint8_t* output,
                Convert convert) {
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    constexpr std::size_t kSize = sizeof sample;
    for (std::size_t i = 0; i + 3 * kSize <= pixels.size(); i += 3 * kSize) {
      const std::uint8_t* from = &pixels[i];
      const Pixel pixel{load<Sample>(from), load<Sample>(from + kSize),
                        load<Sample>(from + 2 * kSize)};
      store<Sample>(convert(pixel), output + i);
    }
  });
}

[[gnu::always_inline]] inline Pixel swap_if(bool condition, Pixel pixel) {
  return condition ? Pixel{pixel.c, pixel.b, pixel.a} : pixel;
}

// An index into a table. Of 32 bits that hold more than an image can, some make a negative number.
[[gnu::always_inline]] constexpr int at_most(int highest, int sample) {
  return static_cast<int>(std::min<unsigned>(static_cast<unsigned>(sample), highest));
}

// ITU-R BT.601 over the full range, in 16.16 fixed point. Tables also serve to clamp: branches
// would mostly be guessed wrong in noise.
struct FromYbr {
  std::array<std::int32_t, 256> cr_to_red, cr_to_green, cb_to_green, cb_to_blue;
  static constexpr int kBelow = 256;     // lowest value that can come up, negated
  static constexpr int kHighestY = 511;  // from here on all results are above 255
  std::array<std::uint8_t, kBelow + kHighestY + 256> clamped;

  constexpr FromYbr() : cr_to_red(), cr_to_green(), cb_to_green(), cb_to_blue(), clamped() {
    for (int i = 0; i < 256; ++i) {
      const int x = i - 128;
      cr_to_red[i] = (91881 * x + 32768) >> 16;
      cr_to_green[i] = -46802 * x;
      cb_to_green[i] = -22554 * x + 32768;
      cb_to_blue[i] = (116130 * x + 32768) >> 16;
    }
    for (int i = 0; i < static_cast<int>(clamped.size()); ++i)
      clamped[i] = static_cast<std::uint8_t>(std::clamp(i - kBelow, 0, 255));
  }

  [[gnu::always_inline]] Pixel convert(Pixel ybr) const {
    const int cb = at_most(255, ybr.b), cr = at_most(255, ybr.c);
    const std::uint8_t* y = &clamped[kBelow + at_most(kHighestY, ybr.a)];
    return {y[cr_to_red[cr]], y[(cb_to_green[cb] + cr_to_green[cr]) >> 16], y[cb_to_blue[cb]]};
  }
};
constexpr FromYbr kFromYbr;

// The way back. One step less than a half rounds the chrominance, so that 255 stays its highest
// value.
struct ToYbr {
  using Table = std::array<std::int32_t, 256>;
  Table red_to_y, green_to_y, blue_to_y, red_to_cb, green_to_cb, blue_to_cb_and_red_to_cr,
      green_to_cr, blue_to_cr;

  constexpr ToYbr()
      : red_to_y(),
        green_to_y(),
        blue_to_y(),
        red_to_cb(),
        green_to_cb(),
        blue_to_cb_and_red_to_cr(),
        green_to_cr(),
        blue_to_cr() {
    for (int i = 0; i < 256; ++i) {
      red_to_y[i] = 19595 * i;
      green_to_y[i] = 38470 * i;
      blue_to_y[i] = 7471 * i + 32768;
      red_to_cb[i] = -11062 * i;
      green_to_cb[i] = -21712 * i;
      blue_to_cb_and_red_to_cr[i] = 32768 * i + (128 << 16) + 32767;
      green_to_cr[i] = -27440 * i;
      blue_to_cr[i] = -5328 * i;
    }
  }

  [[gnu::always_inline]] Pixel convert(Pixel rgb) const {
    const int r = at_most(255, rgb.a), g = at_most(255, rgb.b), b = at_most(255, rgb.c);
    return {(red_to_y[r] + green_to_y[g] + blue_to_y[b]) >> 16,
            (red_to_cb[r] + green_to_cb[g] + blue_to_cb_and_red_to_cr[b]) >> 16,
            (blue_to_cb_and_red_to_cr[r] + green_to_cr[g] + blue_to_cr[b]) >> 16};
  }
};
constexpr ToYbr kToYbr;

}  // namespace

void ConvertYBRToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColorOrder to) {
  const bool swap = to == ColorOrder::kBlueFirst;
  map_pixels(pixels, sample_bytes, pixels.data(),
             [swap](Pixel ybr) { return swap_if(swap, kFromYbr.convert(ybr)); });
}

void ConvertRGBToYBR(std::span<const std::uint8_t> pixels, int sample_bytes, ColorOrder from,
                     std::uint8_t* output) {
  const bool swap = from == ColorOrder::kBlueFirst;
  map_pixels(pixels, sample_bytes, output,
             [swap](Pixel pixel) { return kToYbr.convert(swap_if(swap, pixel)); });
}

void ConvertRCTToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColorOrder to) {
  const bool swap = to == ColorOrder::kBlueFirst;
  map_pixels(pixels, sample_bytes, pixels.data(), [swap](Pixel ybr) {
    const int green = ybr.a - ((ybr.b + ybr.c) >> 2);
    return swap_if(swap, {ybr.c + green, green, ybr.b + green});
  });
}

void SwapRedAndBlue(std::span<const std::uint8_t> pixels, int sample_bytes, std::uint8_t* output) {
  map_pixels(pixels, sample_bytes, output, [](Pixel pixel) { return swap_if(true, pixel); });
}

void ExpandYBR422ToRGB(std::span<const std::uint8_t> packed, int sample_bytes, ColorOrder to,
                       std::uint8_t* output) {
  const bool swap = to == ColorOrder::kBlueFirst;
  with_sample_type(sample_bytes, [&](auto sample) {
    using Sample = decltype(sample);
    constexpr std::size_t kSize = sizeof sample;
    for (std::size_t i = 0; i + 4 * kSize <= packed.size(); i += 4 * kSize) {
      const std::uint8_t* from = &packed[i];
      const int cb = load<Sample>(from + 2 * kSize), cr = load<Sample>(from + 3 * kSize);
      for (int p = 0; p < 2; ++p, output += 3 * kSize)
        store<Sample>(swap_if(swap, kFromYbr.convert({load<Sample>(from + p * kSize), cb, cr})),
                      output);
    }
  });
}

void PlanarToInterleavedRGB(std::span<const std::uint8_t> planes, int sample_bytes, ColorOrder to,
                            std::uint8_t* output) {
  const std::size_t plane_bytes = planes.size() / 3;
  const std::uint8_t* first = planes.data();
  const std::uint8_t* second = first + plane_bytes;
  const std::uint8_t* third = second + plane_bytes;
  if (to == ColorOrder::kBlueFirst) std::swap(first, third);
  with_sample_type(sample_bytes, [&](auto sample) {
    constexpr std::size_t kSize = sizeof sample;
    for (std::size_t i = 0; i + kSize <= plane_bytes; i += kSize, output += 3 * kSize) {
      std::memcpy(output, first + i, kSize);
      std::memcpy(output + kSize, second + i, kSize);
      std::memcpy(output + 2 * kSize, third + i, kSize);
    }
  });
}

void NarrowSamples(std::span<const std::uint8_t> samples, int sample_bytes, int high_bit,
                   std::uint8_t* output) {
  const int shift = std::clamp(high_bit, 7, 8 * sample_bytes - 1) - 7;
  with_sample_type(sample_bytes, [&](auto sample) {
    const std::size_t count = samples.size() / sizeof sample;
    for (std::size_t i = 0; i < count; ++i) {
      std::memcpy(&sample, &samples[i * sizeof sample], sizeof sample);
      output[i] = static_cast<std::uint8_t>(sample >> shift);
    }
  });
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

bool IsMostlyGray(std::span<const std::uint8_t> pixels) {
  const std::size_t count = pixels.size() / 3;
  std::size_t colored = 0;
  for (std::size_t i = 0; i < count; ++i) {
    const std::uint8_t* p = &pixels[3 * i];
    colored += ((p[0] ^ p[1]) | (p[1] ^ p[2])) >> 6 != 0;
  }
  return colored * 100 < count;
}

}  // namespace quennic
