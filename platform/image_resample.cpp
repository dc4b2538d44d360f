/*
 * Scales images and moves them by affine transforms. Resize with a smooth kernel works out the
 * source pixels and weights of both axes once in MakeTaps, then blends rows and after them
 * columns. WarpAffine inverts the transform, so that Warp asks for each target pixel where it
 * comes from; a strong shrink goes through Resize first. Pixel centres lie at whole numbers, which
 * is why scaling shifts by half a pixel. Samples are treated as unsigned throughout.
 */
#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <vector>

#include "platform/image_ops.h"
#include "platform/parallel.h"
#include "platform/pixel_buffer.h"

namespace station {
namespace {

// Weights of the pixels -1 to 2 around a place `t` behind pixel 0. The cubic is the one through the
// pixels with a = -0.5, which keeps straight ramps straight.
using Weights = std::array<float, 4>;

// Takes t from 0 to 1; the four weights sum to 1. For t = 0.5 the cubic gives -0.0625, 0.5625,
// 0.5625 and -0.0625; the negative ones let results overshoot, which ToSample cuts off. Nearest
// must not get here, as it would count as cubic.
Weights WeightsAt(float t, Interpolation interpolation) {
  if (interpolation == Interpolation::Linear) return {0, 1 - t, t, 0};
  const float t2 = t * t, t3 = t2 * t;
  return {(-t3 + 2 * t2 - t) / 2, (3 * t3 - 5 * t2 + 2) / 2, (-3 * t3 + 4 * t2 + t) / 2,
          (t3 - t2) / 2};
}

// How much a pixel counts at this distance, in pixels.
float Weight(double distance, Interpolation interpolation) {
  const double t = std::abs(distance);
  // Reads the weight from the table for neighbours: a pixel at distance 1.5 is pixel -1 seen from
  // t = 0.5, so it gets weights[0].
  const Weights weights = WeightsAt(static_cast<float>(t - std::floor(t)), interpolation);
  return t < 1 ? weights[1] : t < 2 ? weights[0] : 0;
}

// Where the target pixels of one axis come from: as many neighbours each, from `first` on. Those
// that are too many weigh nothing and may lie behind the source.
struct Taps {
  int count;
  std::vector<int> first;
  std::vector<float> weights;  // `count` for each
};

// Where an image shrinks, the kernel grows by as much, so that every source pixel leaves its mark.
// A little smaller is as good without, in half the time: as while somebody zooms.
Taps MakeTaps(int source, int target, Interpolation interpolation) {
  const double scale = static_cast<double>(source) / target;
  constexpr double kLittle = 1.15;
  const double spread = scale > kLittle ? scale : 1;
  const double reach = (interpolation == Interpolation::Linear ? 1 : 2) * spread;
  // Rounds up to a multiple of 4, as ResizeSmooth takes four at a time: linear without shrinking
  // needs 2 and gets 4, cubic at half size reaches 4 to each side and gets 8.
  const int count = (static_cast<int>(std::ceil(2 * reach)) + 3) / 4 * 4;
  Taps taps{count, std::vector<int>(target), std::vector<float>(std::size_t(target) * count)};
  for (int i = 0; i < target; ++i) {
    // At half size, target pixel 0 comes from 0.5, midway between source pixels 0 and 1.
    const double place = (i + 0.5) * scale - 0.5;
    // Only pixels nearer than the reach: for place 0.5 and reach 4 these are -3 to 4, eight in
    // all, and there are never more than `count`.
    const int begin = static_cast<int>(std::floor(place - reach)) + 1;
    const int end = static_cast<int>(std::ceil(place + reach));
    taps.first[i] = std::clamp(begin, 0, source - 1);
    float* weights = &taps.weights[std::size_t(i) * count];
    float sum = 0;
    for (int k = begin; k < end; ++k) {
      const float weight = Weight((k - place) / spread, interpolation);
      // Pixels beyond an edge give their weight to the edge pixel, which has the effect of
      // repeating it; several may meet there, hence the sum.
      weights[std::clamp(k, 0, source - 1) - taps.first[i]] += weight;
      sum += weight;
    }
    // A widened kernel sums to about `spread`; dividing keeps the brightness. Unused entries stay
    // 0.
    for (int k = 0; k < count; ++k) weights[k] /= sum;
  }
  return taps;
}

template <class Sample>
Sample ToSample(float value) {
  // Adding 0.5 and cutting off rounds only numbers that aren't negative, so this serves unsigned
  // types. Clamping first leaves at most 255.5 for a byte, which is cut to 255.
  return static_cast<Sample>(std::clamp<float>(value, std::numeric_limits<Sample>::min(),
                                               std::numeric_limits<Sample>::max()) +
                             0.5f);
}

template <class Sample>
void ResizeNearest(const ConstImageView& source, const ImageView& target) {
  std::vector<int> columns(target.width);
  for (int x = 0; x < target.width; ++x) {
    // Offsets in samples, shared by every row. From 4 pixels to 2 the source columns are 1 and 3;
    // x + 0.5 keeps the result below the source width.
    columns[x] = static_cast<int>((x + 0.5) * source.width / target.width) * source.channels;
  }
  for (int y = 0; y < target.height; ++y) {
    const Sample* from =
        source.Row<Sample>(static_cast<int>((y + 0.5) * source.height / target.height));
    Sample* to = target.Row<Sample>(y);
    for (const int column : columns) {
      for (int c = 0; c < source.channels; ++c) *to++ = from[column + c];
    }
  }
}

// Rows first, over the whole width at once; then the columns of that one row.
template <class Sample, int kChannels>
void ResizeSmooth(const ConstImageView& source, const ImageView& target,
                  Interpolation interpolation) {
  const Taps rows = MakeTaps(source.height, target.height, interpolation);
  const Taps columns = MakeTaps(source.width, target.width, interpolation);
  const int samples = source.width * kChannels;
  ParallelRows(target.height, samples * rows.count / 4, [&](int first, int last) {
    // The zeros behind the row are for spare taps, which may read past its last pixel with weight
    // 0.
    std::vector<float> line(samples + columns.count * kChannels);
    for (int y = first; y < last; ++y) {
      std::ranges::fill(line, 0.0f);
      for (int k = 0; k < rows.count; k += 4) {
        const float* w = &rows.weights[std::size_t(y) * rows.count + k];
        const auto row = [&](int i) {
          return source.Row<Sample>(std::min(rows.first[y] + k + i, source.height - 1));
        };
        const Sample *r0 = row(0), *r1 = row(1), *r2 = row(2), *r3 = row(3);
        for (int i = 0; i < samples; ++i) {
          line[i] += w[0] * r0[i] + w[1] * r1[i] + w[2] * r2[i] + w[3] * r3[i];
        }
      }
      Sample* to = target.Row<Sample>(y);
      const float* weights = columns.weights.data();
      for (int x = 0; x < target.width; ++x, weights += columns.count) {
        const float* from = &line[std::size_t(columns.first[x]) * kChannels];
        std::array<float, 4 * kChannels> sums{};  // of every fourth pixel, to be added side by side
        for (int k = 0; k < columns.count; k += 4) {
          for (int i = 0; i < 4 * kChannels; ++i) {
            // i / kChannels is the pixel within the four, i % kChannels its channel: with 3
            // channels, i = 7 is channel 1 of pixel 2.
            sums[i] += weights[k + i / kChannels] * from[k * kChannels + i];
          }
        }
        for (int c = 0; c < kChannels; ++c) {
          *to++ = ToSample<Sample>(sums[c] + sums[c + kChannels] + sums[c + 2 * kChannels] +
                                   sums[c + 3 * kChannels]);
        }
      }
    }
  });
}

template <class Sample>
void ResizeSamples(const ConstImageView& source, const ImageView& target,
                   Interpolation interpolation) {
  if (interpolation == Interpolation::Nearest) return ResizeNearest<Sample>(source, target);
  switch (source.channels) {
    case 1:
      return ResizeSmooth<Sample, 1>(source, target, interpolation);
    case 3:
      return ResizeSmooth<Sample, 3>(source, target, interpolation);
    case 4:
      return ResizeSmooth<Sample, 4>(source, target, interpolation);
  }
  throw std::invalid_argument("An image has 1, 3 or 4 channels");
}

template <class Sample>
void Warp(const ConstImageView& source, const ImageView& target, const AffineCoeffs& back,
          Interpolation interpolation, Sample border) {
  const int channels = source.channels;
  const auto pixel = [&](int x, int y, int c) -> float {
    // Neighbours outside give the border value, so the image's edge blends into it.
    const bool inside = x >= 0 && y >= 0 && x < source.width && y < source.height;
    return inside ? source.Row<Sample>(y)[x * channels + c] : border;
  };
  const auto warp_row = [&](int y) {
    Sample* to = target.Row<Sample>(y);
    for (int x = 0; x < target.width; ++x, to += channels) {
      const double sx = back[0][0] * x + back[0][1] * y + back[0][2];
      const double sy = back[1][0] * x + back[1][1] * y + back[1][2];
      // A pixel covers half a unit around its centre: 10 columns reach from -0.5 to 9.5. Being
      // inside also bounds the conversions to int below, and a NaN fails the test.
      const bool inside =
          sx >= -0.5 && sy >= -0.5 && sx <= source.width - 0.5 && sy <= source.height - 0.5;
      if (!inside) {
        std::fill_n(to, channels, border);
      } else if (interpolation == Interpolation::Nearest) {
        const int column = std::clamp<int>(std::lround(sx), 0, source.width - 1);
        const int row = std::clamp<int>(std::lround(sy), 0, source.height - 1);
        std::copy_n(source.Row<Sample>(row) + column * channels, channels, to);
      } else {
        const int left = static_cast<int>(std::floor(sx)), top = static_cast<int>(std::floor(sy));
        const Weights across = WeightsAt(static_cast<float>(sx - left), interpolation);
        const Weights down = WeightsAt(static_cast<float>(sy - top), interpolation);
        for (int c = 0; c < channels; ++c) {
          float sum = 0;
          for (int j = 0; j < 4; ++j) {
            if (down[j] == 0) continue;
            float line = 0;
            for (int i = 0; i < 4; ++i) {
              if (across[i] != 0) line += across[i] * pixel(left + i - 1, top + j - 1, c);
            }
            sum += down[j] * line;
          }
          to[c] = ToSample<Sample>(sum);
        }
      }
    }
  };
  ParallelRows(target.height, target.width * channels, [&](int first, int last) {
    for (int y = first; y < last; ++y) warp_row(y);
  });
}

AffineCoeffs Inverse(const AffineCoeffs& c) {
  const double determinant = c[0][0] * c[1][1] - c[0][1] * c[1][0];
  // A determinant of 0 squeezes the image into a line or a point; the second test catches NaN and
  // infinity.
  if (determinant == 0 || !std::isfinite(determinant)) {
    throw std::invalid_argument("A transform without inverse");
  }
  const double a = c[1][1] / determinant, b = -c[0][1] / determinant;
  const double d = -c[1][0] / determinant, e = c[0][0] / determinant;
  // The shift is turned back by the inverse: doubling with a shift of 10 gives x / 2 - 5, which
  // takes 10 to 0.
  return {{{a, b, -(a * c[0][2] + b * c[1][2])}, {d, e, -(d * c[0][2] + e * c[1][2])}}};
}

void RequireSameFormat(const ConstImageView& source, const ConstImageView& target) {
  if (source.channels != target.channels || source.depth != target.depth) {
    throw std::invalid_argument("Images of different formats");
  }
}

}  // namespace

Interpolation CheckInterpolation(int value) {
  return value == 1   ? Interpolation::Nearest
         : value == 2 ? Interpolation::Linear
                      : Interpolation::Cubic;
}

void Resize(ConstImageView source, ImageView target, Interpolation interpolation) {
  RequireSameFormat(source, target);
  if (source.IsEmpty() || target.IsEmpty()) return;
  if (source.width == target.width && source.height == target.height)
    return CopyImage(source, target);
  if (source.depth == 8) {
    ResizeSamples<std::uint8_t>(source, target, interpolation);
  } else {
    ResizeSamples<std::uint16_t>(source, target, interpolation);
  }
}

void WarpAffine(ConstImageView source, ImageView target, const AffineCoeffs& coeffs,
                Interpolation interpolation, std::uint16_t border_value) {
  RequireSameFormat(source, target);
  if (source.IsEmpty() || target.IsEmpty()) return;
  AffineCoeffs back = Inverse(coeffs);

  // The kernel sees neighbours only: what shrinks by more than it can do is made smaller before.
  constexpr double kShrunkByKernel = 1.5;
  // Declared outside the block below, as `source` may point into it until Warp is done.
  PixelBuffer shrunk;
  const auto size_at = [](int size, double scale) {
    // Never enlarges and leaves at least one pixel: 1000 columns at scale 0.25 become 375, while
    // from a scale of about 2/3 up the size stays.
    return std::clamp(static_cast<int>(std::ceil(size * scale * kShrunkByKernel)), 1, size);
  };
  // The length in the target of one source step along the axis, which a rotation alone leaves at
  // 1.
  const int width = size_at(source.width, std::hypot(coeffs[0][0], coeffs[1][0]));
  const int height = size_at(source.height, std::hypot(coeffs[0][1], coeffs[1][1]));
  if (interpolation != Interpolation::Nearest && (width < source.width || height < source.height)) {
    shrunk.resize(std::size_t(width) * height * source.PixelBytes());
    const ImageView small{shrunk.data(),   width,        height,
                          source.channels, source.depth, width * source.PixelBytes()};
    Resize(source, small, interpolation);
    const double scales[] = {double(width) / source.width, double(height) / source.height};
    for (int i = 0; i < 2; ++i) {
      for (double& coefficient : back[i]) coefficient *= scales[i];
      // Together with the scaling loop, this turns a source place p into (p + 0.5) * s - 0.5, so
      // that centres still match: at s = 0.5, place 0.5 becomes 0. The ratio s comes from the
      // actual sizes because they were rounded up.
      back[i][2] += scales[i] / 2 - 0.5;
    }
    source = small;
  }

  if (source.depth == 8) {
    Warp<std::uint8_t>(source, target, back, interpolation,
                       static_cast<std::uint8_t>(border_value));
  } else {
    Warp<std::uint16_t>(source, target, back, interpolation, border_value);
  }
}

}  // namespace station
