// What is drawn on a picture of 2 megapixels: it has to keep up with a moving mouse.

#include <benchmark/benchmark.h>

#include <array>
#include <string>

#include "platform/canvas.h"

namespace station {
namespace {

constexpr int kWidth = 1600, kHeight = 1250;

// 40 lines of text, 20 circles and two shutters.
void Marks(benchmark::State& state) {
  Bitmap picture(kWidth, kHeight, Bitmap::Format::Color);
  picture.Fill(100);
  constexpr TFloat64Point kMiddle{kWidth / 2.0, kHeight / 2.0};
  constexpr std::array<TFloat64Point, 4> kCorners{
      {{20, 20}, {kWidth - 20, 20}, {kWidth - 20, kHeight - 20}, {20, kHeight - 20}}};
  const TextFont font;
  for (auto _ : state) {
    Canvas canvas(picture);
    canvas.CoverOutside(kCorners, 0);
    canvas.CoverOutside(Oval{kMiddle, {750, 0}, {0, 750}}, 0);
    for (int i = 0; i < 20; ++i) {
      canvas.Ellipse({kMiddle, {10.0 * i + 10, 0}, {0, 10.0 * i + 10}}, {});
    }
    for (int i = 0; i < 40; ++i) {
      const std::string text = "Series " + std::to_string(i) + " of the chest";
      const TPoint size = canvas.Measure(text, font);
      canvas.Text(text, {300, 200.0 + i * size.Y}, TextAlignment::Left, font, 0xFFFFFF);
    }
  }
}
BENCHMARK(Marks)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
