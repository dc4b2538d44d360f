#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace quennic {

// Color pixels are three interleaved samples of one, two or four bytes, the lowest byte first;
// rows follow each other without padding. Conversions between color
// models work on values up to 255; larger ones count as 255.

enum class ColorOrder {
  kRedFirst,   // as datasets hold them
  kBlueFirst,  // as bitmaps hold them, and as frames are handed out for display
};

// YCbCr pixels (full range, as in YBR_FULL and YBR_ICT) become color pixels, in place.
void ConvertYBRToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColorOrder to);

// The way back; `output` may be `pixels` itself.
void ConvertRGBToYBR(std::span<const std::uint8_t> pixels, int sample_bytes, ColorOrder from,
                     std::uint8_t* output);

// Undoes the reversible color transform of JPEG 2000 (YBR_RCT) in place.
void ConvertRCTToRGB(std::span<std::uint8_t> pixels, int sample_bytes, ColorOrder to);

// Expands pairs of pixels that share their chrominance (Y, Y, Cb, Cr) to color pixels; `output`
// takes three samples for every two of `packed`.
void ExpandYBR422ToRGB(std::span<const std::uint8_t> packed, int sample_bytes, ColorOrder to,
                       std::uint8_t* output);

// Three planes, red, green and blue, that follow each other become pixels.
void PlanarToInterleavedRGB(std::span<const std::uint8_t> planes, int sample_bytes, ColorOrder to,
                            std::uint8_t* output);

// Exchanges the first and the third sample of every pixel; `output` may be `pixels` itself.
void SwapRedAndBlue(std::span<const std::uint8_t> pixels, int sample_bytes, std::uint8_t* output);

// Makes a byte of every sample: of its bits up to `high_bit`, the eight most significant ones.
// `output` may be `samples` itself.
void NarrowSamples(std::span<const std::uint8_t> samples, int sample_bytes, int high_bit,
                   std::uint8_t* output);

// Spreads the one-byte samples in the first half of `samples` over all of it, two bytes for each.
void WidenSamples(std::span<std::uint8_t> samples);

// Drops the fourth byte of every pixel, in place.
void RGBXToRGB(std::uint8_t* pixels, std::size_t count);

// Whether fewer than one in a hundred of these three-byte pixels show any color.
bool IsMostlyGray(std::span<const std::uint8_t> pixels);

}  // namespace quennic
