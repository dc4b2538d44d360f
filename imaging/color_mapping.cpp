#include "imaging/color_mapping.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace station {

std::array<ColorEntry, 256> ExpandColorMap(std::vector<TZRColorMapEntry> points) {
  if (points.size() < 2) throw std::invalid_argument("Invalid color mapping palette.");
  std::ranges::stable_sort(points, {}, &TZRColorMapEntry::GrayValue);
  std::array<ColorEntry, 256> colors;
  for (int gray = 0; gray < 256; ++gray) {
    const auto next = std::ranges::upper_bound(points, gray, {}, &TZRColorMapEntry::GrayValue);
    const TZRColorMapEntry& a = next == points.begin() ? points.front() : next[-1];
    const TZRColorMapEntry& b = next == points.end() ? points.back() : *next;
    const int way = std::max(b.GrayValue - a.GrayValue, 1), done = std::max(gray - a.GrayValue, 0);
    const auto mix = [&](std::uint16_t from, std::uint16_t to) {
      return static_cast<std::uint8_t>(from + std::lrint(double(done) * (to - from) / way));
    };
    colors[gray] = {mix(a.Blue, b.Blue), mix(a.Green, b.Green), mix(a.Red, b.Red)};
  }
  return colors;
}

}  // namespace station
