// What a figure's label costs while the figure is dragged: here the region has a megapixel.

#include <benchmark/benchmark.h>

#include <cmath>
#include <numbers>

#include "imaging/layers/statistics.h"

namespace station {
namespace {

constexpr int kSide = 1250;
constexpr double kRadius = 564.2;

ImageFrame NoisyFrame() {
  ImageFrame frame{.Columns = kSide, .Rows = kSide, .HighBit = 11};
  frame.Pixels.resize(std::size_t(2) * kSide * kSide);
  std::uint32_t random = 1;
  for (std::size_t i = 0; i < frame.Pixels.size(); i += 2) {
    random = random * 1664525 + 1013904223;
    frame.Pixels[i] = std::byte(random >> 24);
    frame.Pixels[i + 1] = std::byte(4);
  }
  return frame;
}

void StatisticsOf(benchmark::State& state, const Region& region) {
  const ImageFrame frame = NoisyFrame();
  for (auto _ : state) benchmark::DoNotOptimize(CalcStatisticInfo(frame, region, true));
}

void Circle(benchmark::State& state) {
  StatisticsOf(state, Oval{{kSide / 2.0, kSide / 2.0}, {kRadius, 0}, {0, kRadius}});
}
BENCHMARK(Circle)->Unit(benchmark::kMillisecond);

void PolygonOf400Points(benchmark::State& state) {
  TFloat64PointArray points;
  for (int i = 0; i < 400; ++i) {
    const double angle = 2 * std::numbers::pi * i / 400;
    points.emplace_back(kSide / 2.0 + kRadius * std::cos(angle),
                        kSide / 2.0 + kRadius * std::sin(angle));
  }
  StatisticsOf(state, points);
}
BENCHMARK(PolygonOf400Points)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
