#include "dicom/image/edge_detection.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace station {
namespace {

struct ContentRange {
  int first, end;                        // of values
  std::pair<int, int> padding = {0, 0};  // which are none all the same

  bool Contains(int value) const {
    return value >= first && value < end && (value < padding.first || value > padding.second);
  }
};

template <class Value>
TFloat64Rect FindBox(const PixelBuffer& pixels, int columns, int rows, const ContentRange& range) {
  const auto* row = reinterpret_cast<const Value*>(pixels.data());
  int left = columns, right = -1, top = rows, bottom = -1;
  for (int y = 0; y < rows; ++y, row += columns) {
    int x = 0;
    while (x < columns && !range.Contains(row[x])) ++x;
    if (x == columns) continue;
    left = std::min(left, x);
    for (x = columns - 1; x > right && !range.Contains(row[x]);) --x;
    right = std::max(right, x);
    top = std::min(top, y);
    bottom = y;
  }
  if (bottom < 0) return TFloat64Rect(0, 0, columns - 1, rows - 1);
  return TFloat64Rect(left, top, right, bottom);
}

}  // namespace

TFloat64Rect FindEdgeROI(const TZRImageAttribute& image, int min_pixel_value) {
  const int columns = image.Columns(), rows = image.Rows(), bits = image.BitsAllocated();
  if (image.SamplesPerPixel() != 1 || (bits != 8 && bits != 16)) {
    return TFloat64Rect(0, 0, columns - 1, rows - 1);
  }
  const ContentRange range{
      .first = min_pixel_value,
      .end = static_cast<int>(std::lrint(std::ldexp(0.9, image.HighBit() + 1))),
      .padding = image.PixelPadding().value_or(std::pair(0, 0))};
  const PixelBuffer pixels = image.ReadFrame(0);
  if (bits == 8) return FindBox<std::uint8_t>(pixels, columns, rows, range);
  if (image.PixelRepresentation() == 1) return FindBox<std::int16_t>(pixels, columns, rows, range);
  return FindBox<std::uint16_t>(pixels, columns, rows, range);
}

}  // namespace station
