#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "platform/image_view.h"

namespace station {

// Operations on whole images. Source and target have the same format where nothing else is said;
// one of another format throws std::invalid_argument, and the target stays as it was. Where sizes
// may differ, the smaller one counts.

void FillImage(ImageView target, std::uint16_t value);
void CopyImage(ConstImageView source, ImageView target);

// Puts the source at (left, top); everything around it repeats its nearest pixel.
void CopyReplicateBorder(ConstImageView source, ImageView target, int left, int top);

struct SampleRange {
  int min = 0;
  int max = 0;
};
// Over the first three channels, passing over samples within `ignored`. Nothing where none is left.
std::optional<SampleRange> MinMax(ConstImageView source, bool is_signed,
                                  std::optional<SampleRange> ignored = std::nullopt);

// Replaces each sample s by table[s], in its low byte for an 8-bit target. The table covers every
// value of the source's depth. Gray may also go into four channels of 8 bits, the last one opaque.
void ApplyTable(ConstImageView source, std::span<const std::uint16_t> table, ImageView target);

// Replaces each gray pixel s by the blue, green and red of colors[s], opaque in a fourth channel.
struct ColorEntry {
  std::uint8_t blue, green, red;
};
void ApplyColors(ConstImageView gray, std::span<const ColorEntry, 256> colors, ImageView target);

// Gray into three channels, or four with an opaque last one.
void GrayToColor(ConstImageView gray, ImageView target);

enum class Interpolation { Nearest = 1, Linear = 2, Cubic = 6 };
// Numbers as settings and presentation states hold them; unknown ones mean cubic.
Interpolation CheckInterpolation(int value);

// Fills the target with the whole source; beyond its edges the source repeats its last pixels.
void Resize(ConstImageView source, ImageView target, Interpolation interpolation);

// x' = c[0][0] x + c[0][1] y + c[0][2], y' = c[1][0] x + c[1][1] y + c[1][2] take a pixel of the
// source to its place in the target; what lies outside the source gets the border value.
using AffineCoeffs = std::array<std::array<double, 3>, 2>;
void WarpAffine(ConstImageView source, ImageView target, const AffineCoeffs& coeffs,
                Interpolation interpolation, std::uint16_t border_value);

// Filters over a window of `size` by `size` pixels around each pixel. Pixels whose window would
// leave the image keep their value in the target.
//   FilterKernel divides the weighted sum by `divisor` and rounds it.
enum class RankFilter { Minimum, Median, Maximum };
void FilterRank(ConstImageView source, ImageView target, int size, RankFilter rank, bool is_signed);
void FilterKernel(ConstImageView source, ImageView target, int size,
                  std::span<const std::int32_t> kernel, std::int32_t divisor, bool is_signed);

}  // namespace station
