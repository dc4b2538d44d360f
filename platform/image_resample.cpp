#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <vector>

#include "platform/image_ops.h"
#include "platform/parallel.h"

namespace station {
namespace {

// Weights of the pixels -1 to 2 around a place `t` behind pixel 0. The cubic is the one through the
// pixels with a = -0.5, which keeps straight ramps straight.
using Weights = std::array<float, 4>;

Weights WeightsAt(float t, Interpolation interpolation) {
  if (interpolation == Interpolation::Linear) return {0, 1 - t, t, 0};
  const float t2 = t * t, t3 = t2 * t;
  return {(-t3 + 2 * t2 - t) / 2, (3 * t3 - 5 * t2 + 2) / 2, (-3 * t3 + 4 * t2 + t) / 2,
          (t3 - t2) / 2};
}

// Where each target pixel of one axis comes from.
struct Tap {
  std::array<int, 4> index;
  Weights weights;
};

std::vector<Tap> MakeTaps(int source, int target, Interpolation interpolation) {
  std::vector<Tap> taps(target);
  const double scale = static_cast<double>(source) / target;
  for (int i = 0; i < target; ++i) {
    const double place = (i + 0.5) * scale - 0.5;
    const double first = std::floor(place);
    for (int k = 0; k < 4; ++k) {
      taps[i].index[k] = std::clamp(static_cast<int>(first) + k - 1, 0, source - 1);
    }
    taps[i].weights = WeightsAt(static_cast<float>(place - first), interpolation);
  }
  return taps;
}

template <class Sample>
Sample ToSample(float value) {
  return static_cast<Sample>(std::clamp<float>(value, std::numeric_limits<Sample>::min(),
                                               std::numeric_limits<Sample>::max()) +
                             0.5f);
}

template <class Sample>
void ResizeNearest(const ConstImageView& source, const ImageView& target) {
  std::vector<int> columns(target.width);
  for (int x = 0; x < target.width; ++x) {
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
  const std::vector<Tap> rows = MakeTaps(source.height, target.height, interpolation);
  const std::vector<Tap> columns = MakeTaps(source.width, target.width, interpolation);
  const int samples = source.width * kChannels;
  ParallelRows(target.height, samples, [&](int first, int last) {
    std::vector<float> line(samples);
    for (int y = first; y < last; ++y) {
      const auto& [index, weights] = rows[y];
      const Sample* r0 = source.Row<Sample>(index[0]);
      const Sample* r1 = source.Row<Sample>(index[1]);
      const Sample* r2 = source.Row<Sample>(index[2]);
      const Sample* r3 = source.Row<Sample>(index[3]);
      for (int i = 0; i < samples; ++i) {
        line[i] = weights[0] * r0[i] + weights[1] * r1[i] + weights[2] * r2[i] + weights[3] * r3[i];
      }
      Sample* to = target.Row<Sample>(y);
      for (const Tap& tap : columns) {
        for (int c = 0; c < kChannels; ++c) {
          float sum = 0;
          for (int k = 0; k < 4; ++k) sum += tap.weights[k] * line[tap.index[k] * kChannels + c];
          *to++ = ToSample<Sample>(sum);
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
    const bool inside = x >= 0 && y >= 0 && x < source.width && y < source.height;
    return inside ? source.Row<Sample>(y)[x * channels + c] : border;
  };
  const auto warp_row = [&](int y) {
    Sample* to = target.Row<Sample>(y);
    for (int x = 0; x < target.width; ++x, to += channels) {
      const double sx = back[0][0] * x + back[0][1] * y + back[0][2];
      const double sy = back[1][0] * x + back[1][1] * y + back[1][2];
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
  if (std::abs(determinant) < 1e-12 || !std::isfinite(determinant)) {
    throw std::invalid_argument("A transform without inverse");
  }
  const double a = c[1][1] / determinant, b = -c[0][1] / determinant;
  const double d = -c[1][0] / determinant, e = c[0][0] / determinant;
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
  const AffineCoeffs back = Inverse(coeffs);
  if (source.depth == 8) {
    Warp<std::uint8_t>(source, target, back, interpolation,
                       static_cast<std::uint8_t>(border_value));
  } else {
    Warp<std::uint16_t>(source, target, back, interpolation, border_value);
  }
}

}  // namespace station
