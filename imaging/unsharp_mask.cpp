#include "imaging/unsharp_mask.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <utility>
#include <vector>

#include "imaging/modality_map.h"
#include "platform/image_ops.h"
#include "platform/parallel.h"

namespace station {
namespace {

// Sums of the squares around the pixels of a row, one row after another: each costs the same
// whatever the size of the squares. Beyond its edges the image repeats its last pixels.
template <class Sample>
class BoxSums {
 public:
  BoxSums(const ConstImageView& image, int size, int row)
      : image_(image),
        half_(size / 2),
        row_(row),
        columns_(image.width + 2 * half_),
        sums_(image.width) {
    for (int y = row - half_; y <= row + half_; ++y) {
      const Sample* samples = Row(y);
      for (int x = 0; x < image_.width; ++x) columns_[half_ + x] += samples[x];
    }
  }

  const std::int32_t* Next() {
    std::fill_n(columns_.begin(), half_, columns_[half_]);
    std::fill_n(columns_.end() - half_, half_, columns_[half_ + image_.width - 1]);
    const std::int32_t* columns = columns_.data();
    std::int32_t sum = std::accumulate(columns, columns + 2 * half_ + 1, 0);
    sums_[0] = sum;
    for (int x = 1; x < image_.width; ++x) {
      sum += columns[x + 2 * half_] - columns[x - 1];
      sums_[x] = sum;
    }

    const Sample *above = Row(row_ - half_), *below = Row(row_ + half_ + 1);
    std::int32_t* own = columns_.data() + half_;
    for (int x = 0; x < image_.width; ++x) own[x] += below[x] - above[x];
    ++row_;
    return sums_.data();
  }

 private:
  const Sample* Row(int y) const { return image_.Row<Sample>(std::clamp(y, 0, image_.height - 1)); }

  ConstImageView image_;
  int half_;
  int row_;
  std::vector<std::int32_t> columns_;
  std::vector<std::int32_t> sums_;
};

constexpr int kDetail = 3, kMiddle = 11;

struct Limits {
  std::int32_t Low = 0;
  std::int32_t High = 0;
};

// Stored values that the result may have.
Limits FindLimits(const ImageFrame& frame, const ValueRange& shown) {
  const ModalityMap modality(frame);
  const auto stored = [&](double value) {
    return static_cast<std::int32_t>(std::clamp<double>(std::rint(modality.Stored(value)),
                                                        frame.MinStored(), frame.MaxStored()));
  };
  const auto [low, high] = std::minmax({stored(shown.Min), stored(shown.Max)});
  return {frame.BesidePadding(low), frame.BesidePadding(high)};
}

template <class Sample>
void Sharpen(const ImageFrame& frame, const UnsharpMask& mask, int background, const TRect& area,
             const ConstImageView& source, const ImageView& target) {
  const auto [low, high] = FindLimits(frame, mask.Shown);
  const std::int32_t center = (low + high) / 2;
  const double gain = 10 * mask.Degree + 1;
  const auto [first_padding, last_padding] = frame.Padding.value_or(std::pair(1, 0));

  ParallelRows(area.Height(), source.width, [&](int first, int last) {
    const int top = area.Top + first;
    BoxSums<Sample> detail_sums(source, kDetail, top), middle_sums(source, kMiddle, top),
        large_sums(source, background, top);
    for (int y = top; y < area.Top + last; ++y) {
      const std::int32_t *details = detail_sums.Next(), *middles = middle_sums.Next(),
                         *larges = large_sums.Next();
      const Sample* from = source.Row<Sample>(y);
      Sample* to = target.Row<Sample>(y);
      for (int x = area.Left; x < area.Right; ++x) {
        const auto middle =
            static_cast<std::int32_t>(std::lrint(middles[x] / double(kMiddle * kMiddle)));
        const auto large =
            static_cast<std::int32_t>(std::lrint(larges[x] / double(background * background)));
        const double detail =
            details[x] / double(kDetail * kDetail) + (middle - large) / 2 - middle;
        const double value = gain * detail + large - 0.25 * (large - center);
        const bool is_padding = from[x] >= first_padding && from[x] <= last_padding;
        const bool stays = middle >= high || is_padding;  // white is white enough
        to[x] =
            stays ? from[x] : static_cast<Sample>(std::lrint(std::clamp<double>(value, low, high)));
      }
    }
  });
}

}  // namespace

void ApplyUnsharpMask(const ImageFrame& frame, const UnsharpMask& mask, ConstImageView source,
                      ImageView target) {
  assert(source.channels == 1 && source.width == frame.Columns && source.height == frame.Rows);
  CopyImage(source, target);
  const int least = std::min(source.width, source.height) +
                    (mask.EntireImage ? UnsharpMaskMargin(source.depth) : 0);
  const int background = 2 * 127 + 2 < least ? 127 : 63;
  if (mask.Degree == 0 || least <= 2 * background + 2) return;

  TRect area{0, 0, source.width, source.height};
  if (!mask.EntireImage) {
    const int border = background / 2;
    area = {border, border, source.width - border - 1, source.height - border - 2};
  }
  if (mask.Part) {
    area = {std::max(area.Left, mask.Part->Left), std::max(area.Top, mask.Part->Top),
            std::min(area.Right, mask.Part->Right), std::min(area.Bottom, mask.Part->Bottom)};
    if (area.Width() <= 0 || area.Height() <= 0) return;
  }
  const auto sharpen = [&]<class Sample>(Sample) {
    Sharpen<Sample>(frame, mask, background, area, source, target);
  };
  if (source.depth == 8) {
    frame.IsSigned ? sharpen(std::int8_t()) : sharpen(std::uint8_t());
  } else {
    frame.IsSigned ? sharpen(std::int16_t()) : sharpen(std::uint16_t());
  }
}

}  // namespace station
