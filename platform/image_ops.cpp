/*
 * Fills, copies, measures and recolors images, working row by row, as source and target may have
 * different distances between rows. Where formats must fit, the check comes before the first
 * write. WithSample turns the depth into a sample type for the generic lambdas; only MinMax needs
 * the sign, since the others move samples or use them as indices. ApplyTable alone spreads its
 * rows with ParallelRows.
 */
#include "platform/image_ops.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <vector>

#include "platform/parallel.h"

namespace station {
namespace {

void Require(bool holds, const char* what) {
  if (!holds) throw std::invalid_argument(what);
}

void RequireSameFormat(const ConstImageView& source, const ConstImageView& target) {
  Require(source.channels == target.channels && source.depth == target.depth,
          "Images of different formats");
}

// Calls `body` with a value of the type of one sample.
template <class Body>
auto WithSample(int depth, bool is_signed, Body&& body) {
  // Hands on the body's result, so the body must have the same return type for all four sample
  // types.
  if (depth == 8) return is_signed ? body(std::int8_t()) : body(std::uint8_t());
  return is_signed ? body(std::int16_t()) : body(std::uint16_t());
}

// The target lies in neither of the others, which bytes could.
template <class Sample, class Gray>
void LookUp(const Sample* __restrict from, const Gray* __restrict table, Gray* __restrict to,
            int count) {
#pragma GCC unroll 8
  // Samples are used as indices without a check: they must be unsigned, and the table must reach
  // their greatest value.
  for (int i = 0; i < count; ++i) to[i] = table[from[i]];
}

}  // namespace

void FillImage(ImageView target, std::uint16_t value) {
  WithSample(target.depth, false, [&]<class Sample>(Sample) {
    for (int y = 0; y < target.height; ++y) {
      // Bytes keep the low half of the value: 0x1234 fills with 0x34. A fourth channel gets it
      // too.
      std::fill_n(target.Row<Sample>(y), target.width * target.channels,
                  static_cast<Sample>(value));
    }
  });
}

void CopyImage(ConstImageView source, ImageView target) {
  RequireSameFormat(source, target);
  const std::size_t bytes = std::size_t(std::min(source.width, target.width)) * source.PixelBytes();
  for (int y = 0; y < std::min(source.height, target.height); ++y) {
    std::memcpy(target.Row<std::byte>(y), source.Row<std::byte>(y), bytes);
  }
}

// Left and top may be negative or lie beyond the target; then only part of the source, or only its
// repeated edge, shows.
void CopyReplicateBorder(ConstImageView source, ImageView target, int left, int top) {
  RequireSameFormat(source, target);
  // Without a pixel there is nothing to repeat, and the clamps below would get an upper bound of
  // -1.
  if (source.IsEmpty()) return;
  const int pixel = source.PixelBytes();
  // Columns of the target that are copied.
  const int first = std::clamp(left, 0, target.width);
  // Four columns at left 2 in a target of 8: first is 2 and last is 6, so columns 0 and 1 repeat
  // source column 0, and 6 and 7 repeat column 3. With left -1 the copy starts at source column 1.
  const int last = std::clamp(left + source.width, first, target.width);
  for (int y = 0; y < target.height; ++y) {
    const std::byte* from = source.Row<std::byte>(std::clamp(y - top, 0, source.height - 1));
    std::byte* to = target.Row<std::byte>(y);
    const auto repeat = [&](int x) {
      std::memcpy(to + x * pixel, from + std::clamp(x - left, 0, source.width - 1) * pixel, pixel);
    };
    for (int x = 0; x < first; ++x) repeat(x);
    // When the source lies wholly beside the target, first - left may point outside its row, so
    // nothing is copied.
    if (last > first)
      std::memcpy(to + first * pixel, from + (first - left) * pixel, (last - first) * pixel);
    for (int x = last; x < target.width; ++x) repeat(x);
  }
}

std::optional<SampleRange> MinMax(ConstImageView source, bool is_signed,
                                  std::optional<SampleRange> ignored) {
  if (source.IsEmpty()) return std::nullopt;
  return WithSample(source.depth, is_signed, [&]<class Sample>(Sample) {
    using Limits = std::numeric_limits<Sample>;
    // Starts the wrong way round, so that min > max at the end tells that no sample counted.
    Sample min = Limits::max(), max = Limits::min();
    const auto cover = [&](const Sample* row, int count, auto counts) {
      for (int i = 0; i < count; ++i) {
        // A sample that doesn't count is replaced by the start value, which changes nothing and
        // spares a branch around the update.
        min = std::min(min, counts(i, row[i]) ? row[i] : Limits::max());
        max = std::max(max, counts(i, row[i]) ? row[i] : Limits::min());
      }
    };
    const SampleRange hole = ignored.value_or(SampleRange{1, 0});
    const auto first = static_cast<Sample>(std::clamp<int>(hole.min, Limits::min(), Limits::max()));
    const auto last = static_cast<Sample>(std::clamp<int>(hole.max, Limits::min(), Limits::max()));
    for (int y = 0; y < source.height; ++y) {
      const Sample* row = source.Row<Sample>(y);
      const int count = source.width * source.channels;
      if (source.channels == 4) {  // the last one is no color
        cover(row, count, [](int i, Sample) { return i % 4 != 3; });
      } else if (ignored) {
        cover(row, count, [=](int, Sample s) { return s < first || s > last; });
      } else {
        cover(row, count, [](int, Sample) { return true; });
      }
    }
    return min > max ? std::nullopt : std::optional<SampleRange>({min, max});
  });
}

void ApplyTable(ConstImageView source, std::span<const std::uint16_t> table, ImageView target) {
  const bool is_expanded = source.channels == 1 && target.channels == 4 && target.depth == 8;
  Require(source.channels == target.channels || is_expanded, "Images of different formats");
  // That is 256 entries for 8 bits and 65536 for 16; LookUp relies on it.
  Require(table.size() >= std::size_t(1) << source.depth, "Table too short");
  // When gray is expanded, one sample becomes one whole target pixel of 32 bits, so the count fits
  // both sides.
  const int samples = std::min(source.width, target.width) * source.channels;
  const int rows = std::min(source.height, target.height);
  const auto apply = [&]<class Sample, class Gray>(Sample, const Gray* entries) {
    ParallelRows(rows, samples, [=](int first, int last) {
      for (int y = first; y < last; ++y) {
        LookUp(source.Row<Sample>(y), entries, target.Row<Gray>(y), samples);
      }
    });
  };
  WithSample(source.depth, false, [&]<class Sample>(Sample sample) {
    if (is_expanded) {
      std::vector<std::uint32_t> pixels(table.size());
      std::ranges::transform(table, pixels.begin(), [](std::uint16_t entry) {
        // Entry 0x1280 keeps its low byte and becomes 0xFF808080; on a little-endian machine the
        // FF lands in the fourth byte.
        return 0xFF000000u | (entry & 0xFFu) * 0x010101u;
      });
      return apply(sample, pixels.data());
    }
    if (target.depth != 8) return apply(sample, table.data());
    // Bytes keep the table of 12-bit images in the first cache.
    const std::vector<std::uint8_t> bytes(table.begin(), table.end());
    apply(sample, bytes.data());
  });
}

void ApplyColors(ConstImageView gray, std::span<const ColorEntry, 256> colors, ImageView target) {
  // The fixed 256 colors cover every byte, so no index needs a check later.
  Require(gray.depth == 8 && gray.channels == 1 && target.depth == 8 && target.channels >= 3,
          "Colors need gray bytes");
  for (int y = 0; y < std::min(gray.height, target.height); ++y) {
    const std::uint8_t* from = gray.Row<std::uint8_t>(y);
    std::uint8_t* to = target.Row<std::uint8_t>(y);
    for (int x = 0; x < std::min(gray.width, target.width); ++x, to += target.channels) {
      const ColorEntry& color = colors[from[x]];
      to[0] = color.blue;
      to[1] = color.green;
      to[2] = color.red;
      if (target.channels == 4) to[3] = 255;
    }
  }
}

void GrayToColor(ConstImageView gray, ImageView target) {
  Require(gray.depth == target.depth && gray.channels == 1 && target.channels >= 3,
          "Images of different formats");
  // Samples are copied bit by bit, so unsigned types serve signed images as well.
  WithSample(gray.depth, false, [&]<class Sample>(Sample) {
    for (int y = 0; y < std::min(gray.height, target.height); ++y) {
      const Sample* from = gray.Row<Sample>(y);
      Sample* to = target.Row<Sample>(y);
      for (int x = 0; x < std::min(gray.width, target.width); ++x, to += target.channels) {
        to[0] = to[1] = to[2] = from[x];
        if (target.channels == 4) to[3] = 255;
      }
    }
  });
}

}  // namespace station
