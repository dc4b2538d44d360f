// What marks cost a picture: all that people left on a frame, read and drawn anew with each change.

#include <benchmark/benchmark.h>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/graphic_layers.h"
#include "imaging/presentation_entity.h"

namespace station {
namespace {

constexpr TPoint kSize{1600, 1250};

std::shared_ptr<quennic::TPresentationState> StateWithCircles(int count) {
  auto state = std::make_shared<quennic::TPresentationState>();
  state->layers.addGraphicLayer("MARKS", nullptr);
  for (int i = 0; i < count; ++i) {
    quennic::DVPSGraphicAnnotation& annotation = state->annotations.append();
    annotation.layer = "MARKS";
    const float x = 50 + i * 37 % 1500, y = 50 + i * 53 % 1150;
    const float points[] = {x, y, x + 20, y};
    quennic::DVPSGraphicObject& circle = annotation.figures.append();
    circle.setData(2, points, QUENNIC_UNITS_PIXEL);
    circle.setGraphicType(QUENNIC_FIGURE_CIRCLE);
  }
  return state;
}

Viewport WholeImage() {
  const OutputArea output{kSize.X, kSize.Y};
  return ViewportOf(ComputeGeometry(kSize.X, kSize.Y, {}, output), {}, kSize, kSize, output);
}

void ReadMarks(benchmark::State& run) {
  const auto state = StateWithCircles(static_cast<int>(run.range(0)));
  for (auto _ : run) benchmark::DoNotOptimize(ReadGraphicLayers(state, "1.2", 0));
}
BENCHMARK(ReadMarks)->Arg(20)->Arg(5000)->Unit(benchmark::kMicrosecond);

void DrawMarks(benchmark::State& run) {
  const auto state = StateWithCircles(static_cast<int>(run.range(0)));
  const Layers layers = ReadGraphicLayers(state, "1.2", 0);
  const Viewport viewport = WholeImage();
  Bitmap bitmap(kSize.X, kSize.Y, Bitmap::Format::Color);
  Canvas canvas(bitmap);
  for (auto _ : run) {
    for (const auto& layer : layers) layer->Draw(canvas, viewport);
  }
}
BENCHMARK(DrawMarks)->Arg(20)->Arg(5000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace station
