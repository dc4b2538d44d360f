// What a presentation state can ask for besides a window, on an X-ray image of 2 megapixels.

#include <benchmark/benchmark.h>

#include <random>

#include "imaging/presentation_entity.h"

namespace station {
namespace {

std::shared_ptr<const ImageFrame> Xray() {
  auto frame = std::make_shared<ImageFrame>(
      ImageFrame{.Columns = 1600, .Rows = 1250, .BitsAllocated = 16, .HighBit = 11});
  frame->Pixels.resize(std::size_t(2) * frame->Columns * frame->Rows);
  auto* samples = reinterpret_cast<std::uint16_t*>(frame->Pixels.data());
  std::minstd_rand random;
  for (int i = 0; i < frame->Columns * frame->Rows; ++i) samples[i] = i / 800 + random() % 1000;
  return frame;
}

void Picture(benchmark::State& state, Presentation presentation) {
  TZRPresentationEntity entity(Xray());
  presentation.WindowCenter = 2000;
  presentation.WindowWidth = 3000;
  for (auto _ : state) {
    benchmark::DoNotOptimize(entity.RenderBitmap(presentation, {1600, 1250}));
  }
}

#define IN_MILLISECONDS Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime()
BENCHMARK_CAPTURE(Picture, plain, Presentation{})->IN_MILLISECONDS;
BENCHMARK_CAPTURE(Picture, sharpness, Presentation{.SharpnessDegree = 0.5})->IN_MILLISECONDS;
BENCHMARK_CAPTURE(Picture, unsharp_mask, Presentation{.UnsharpMaskDegree = 0.5})->IN_MILLISECONDS;

}  // namespace
}  // namespace station
