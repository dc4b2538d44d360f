// Where the slices of a large enhanced image lie, beside one look at each slice's item, which is
// the least that finding out can cost. Reading and writing must grow with the number of slices
// alone.

#include <benchmark/benchmark.h>

#include "dicom/factory.h"
#include "dicom/image/image.h"

namespace station {
namespace {

std::shared_ptr<TZRDicomImage> MakeVolume(int frames) {
  auto image = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.2.1"));
  TZRImageAttribute& attribute = image->ImageAttribute;
  attribute.SetTagInt({0x0028, 0x0008}, frames);
  attribute.SetTagStr({0x0020, 0x0052}, "1.2.3");
  for (int i = 0; i < frames; ++i) {
    SetImagePlace(attribute, i, {{-100, -100, 0.5 * i}, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}});
    attribute.SetPixelSpacing(i, {0.5, 0.5});
  }
  return image;
}

void LookAtItems(benchmark::State& state) {
  const auto image = MakeVolume(state.range(0));
  for (auto _ : state) {
    for (DcmItem* item : image->DicomInfo().ListTagSQ({0x5200, 0x9230})) {
      benchmark::DoNotOptimize(DCMTagItemPresent(item, 0x0020, 0x9113));
    }
  }
}
BENCHMARK(LookAtItems)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void ReadPlanes(benchmark::State& state) {
  const auto image = MakeVolume(state.range(0));
  for (auto _ : state) benchmark::DoNotOptimize(TZRImagePlane(image->ImageAttribute));
}
BENCHMARK(ReadPlanes)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

void WriteWindows(benchmark::State& state) {
  const auto image = MakeVolume(state.range(0));
  for (auto _ : state) {
    for (int i = 0; i < state.range(0); ++i) image->ImageAttribute.SetWindow(i, {40}, {400});
  }
}
BENCHMARK(WriteWindows)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
