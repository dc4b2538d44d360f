#include "imaging/layers/statistics.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "imaging/modality_map.h"

namespace station {
namespace {

// The number of pixels that begin before a place and have their middle there, too.
int PixelsBefore(double place, int count) {
  return static_cast<int>(std::clamp(std::ceil(place - 0.5), 0.0, double(count)));
}

// Calls `visit(row, first, end)` for the pixels of each row that lie in an ellipse: all middles
// Center + s * HalfAxis + t * OtherHalfAxis where s² + t² <= 1.
template <class Visit>
void ForEachSpan(const Oval& oval, int columns, int rows, const Visit& visit) {
  const TFloat64Point a = oval.HalfAxis, b = oval.OtherHalfAxis;
  const double area = std::abs(a.X * b.Y - a.Y * b.X);
  const double height = a.Y * a.Y + b.Y * b.Y;  // half of it, squared
  const double slant = (a.X * a.Y + b.X * b.Y) / height;
  if (!(area > 0) || !std::isfinite(area * height + oval.Center.X + oval.Center.Y)) return;
  const int end_row = PixelsBefore(oval.Center.Y + std::sqrt(height), rows);
  for (int row = PixelsBefore(oval.Center.Y - std::sqrt(height), rows); row < end_row; ++row) {
    const double down = row + 0.5 - oval.Center.Y;
    const double middle = oval.Center.X + down * slant;
    const double half = area * std::sqrt(std::max(0.0, height - down * down)) / height;
    visit(row, PixelsBefore(middle - half, columns), PixelsBefore(middle + half, columns));
  }
}

// Where its edges cross the middle of a row, a polygon begins and ends by turns.
template <class Visit>
void ForEachSpan(const TFloat64PointArray& polygon, int columns, int rows, const Visit& visit) {
  const auto is_finite = [](TFloat64Point point) { return std::isfinite(point.X + point.Y); };
  if (polygon.size() < 3 || !std::ranges::all_of(polygon, is_finite)) return;
  const TFloat64Rect bounds = BoundsOfFloat64Points(polygon);
  const int end_row = PixelsBefore(bounds.Bottom, rows);
  std::vector<double> crossings;
  for (int row = PixelsBefore(bounds.Top, rows); row < end_row; ++row) {
    const double y = row + 0.5;
    crossings.clear();
    TFloat64Point from = polygon.back();
    for (const TFloat64Point to : polygon) {
      if ((from.Y <= y) != (to.Y <= y)) {
        crossings.push_back(from.X + (y - from.Y) / (to.Y - from.Y) * (to.X - from.X));
      }
      from = to;
    }
    std::ranges::sort(crossings);
    for (std::size_t i = 0; i + 1 < crossings.size(); i += 2) {
      visit(row, PixelsBefore(crossings[i], columns), PixelsBefore(crossings[i + 1], columns));
    }
  }
}

// How often each word occurs in a region, whatever it means. Neighbours mostly are alike: counted
// in turns, they needn't wait for each other.
template <class Word>
std::vector<std::int64_t> CountWords(const ImageFrame& frame, const Region& region) {
  constexpr std::size_t kWords = std::size_t(1) << (8 * sizeof(Word));
  std::vector<std::array<std::uint32_t, 2>> counts(kWords);
  const ConstImageView view = frame.View();
  const auto count_span = [&](int row, int first, int end) {
    const Word* const pixels = view.Row<const Word>(row);
    for (int column = first; column < end; ++column) {
      ++counts[pixels[column * view.channels]][column & 1];
    }
  };
  std::visit([&](const auto& shape) { ForEachSpan(shape, frame.Columns, frame.Rows, count_span); },
             region);
  std::vector<std::int64_t> sums(kWords);
  std::ranges::transform(counts, sums.begin(),
                         [](const auto& count) { return std::int64_t(count[0]) + count[1]; });
  return sums;
}

// Bits above the stored ones don't belong to the value.
std::int32_t StoredValue(const ImageFrame& frame, std::size_t word) {
  auto value = static_cast<std::int32_t>(word);
  if (frame.IsSigned && value >> (frame.BitsAllocated - 1)) value -= 1 << frame.BitsAllocated;
  return std::clamp(value, frame.MinStored(), frame.MaxStored());
}

}  // namespace

TROIStats CalcStatisticInfo(const ImageFrame& frame, const Region& region,
                            bool allow_negative_values) {
  TROIStats stats;
  if (!frame.IsComplete()) return stats;
  const std::vector<std::int64_t> words = frame.BitsAllocated == 8
                                              ? CountWords<std::uint8_t>(frame, region)
                                              : CountWords<std::uint16_t>(frame, region);
  struct Value {
    double Modality;
    std::int64_t Count;
  };
  std::vector<Value> values;
  const ModalityMap modality(frame);
  std::int64_t pixels = 0;
  double sum = 0;
  stats.Histo.resize(frame.MaxStored() - frame.MinStored() + 1);
  stats.Val.resize(stats.Histo.size());
  for (std::size_t word = 0; word < words.size(); ++word) {
    const std::int64_t count = words[word];
    if (count == 0) continue;
    const std::int32_t stored = StoredValue(frame, word);
    stats.Histo[stored - frame.MinStored()] += count;
    double value = modality(stored);
    if (value < 0 && !allow_negative_values) value = 0;
    stats.Val[stored - frame.MinStored()] = value;
    values.push_back({value, count});
    pixels += count;
    sum += value * count;
  }
  if (pixels == 0) return stats;

  stats.Mean = sum / pixels;
  stats.Max = std::ranges::max(values, {}, &Value::Modality).Modality;
  double squares = 0;
  for (const auto [value, count] : values) {
    squares += count * (value - stats.Mean) * (value - stats.Mean);
  }
  if (pixels > 1) stats.StdDev = std::sqrt(squares / (pixels - 1));
  return stats;
}

const TROIStats& KeptStatistics::Of(const std::shared_ptr<const ImageFrame>& frame,
                                    const Region& region, bool allow_negative_values) {
  const bool is_kept = frame_.lock() == frame && region_ == region &&
                       allow_negative_values_ == allow_negative_values;
  if (!is_kept) {
    stats_ = CalcStatisticInfo(*frame, region, allow_negative_values);
    frame_ = frame;
    region_ = region;
    allow_negative_values_ = allow_negative_values;
  }
  return stats_;
}

}  // namespace station
