// A presentation state for a large series: built image by image, read, and asked how each image is
// displayed. Beside it what DCMTK needs only to copy the same dataset.

#include <benchmark/benchmark.h>

#include "dicomlib/data_object.h"
#include "quennic.hpp"

namespace quennic {
namespace {

class Series {
 public:
  explicit Series(std::int64_t size) {
    for (std::int64_t i = 0; i < size; ++i) {
      const std::string number = std::to_string(i);
      DcmItem* dataset = DCMGetDICOMDataset(images.emplace_back(DCMNewDDO()).get());
      DCMSetDICOMTagStr(dataset, 0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
      DCMSetDICOMTagStr(dataset, 0x0008, 0x0018, ("1.3." + number).c_str());
      DCMSetDICOMTagStr(dataset, 0x0020, 0x000D, "1.1");
      DCMSetDICOMTagStr(dataset, 0x0020, 0x000E, "1.2");
      DCMSetDICOMTagUint16(dataset, 0x0028, 0x0010, 512);
      DCMSetDICOMTagUint16(dataset, 0x0028, 0x0011, 512);
      DCMSetDICOMTagStr(dataset, 0x0028, 0x1050, number.c_str());  // a window of its own
      DCMSetDICOMTagStr(dataset, 0x0028, 0x1051, "400");
    }
  }

  PresentationStateOwner make_state(const ObjectOwner& target) const {
    _TPresentationStateHnd* state = nullptr;
    TPresentationState_copyFromImage(images[0].get(), target.get(), &state);
    for (const ObjectOwner& image : images)
      TPresentationState_addNewImageReference(image.get(), state);
    TPresentationState_write(state, target.get(), false);
    return PresentationStateOwner(state);
  }

  std::vector<ObjectOwner> images;
};

void build(benchmark::State& state) {
  const Series series(state.range());
  for (auto _ : state) {
    const ObjectOwner target(DCMNewDDO());
    series.make_state(target);
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(build)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

void read(benchmark::State& state) {
  const Series series(state.range());
  const ObjectOwner object(DCMNewDDO());
  series.make_state(object);
  for (auto _ : state)
    benchmark::DoNotOptimize(PresentationStateOwner(TPresentationState_open(object.get(), true)));
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(read)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

void copy_in_dcmtk(benchmark::State& state) {
  const Series series(state.range());
  const ObjectOwner object(DCMNewDDO());
  series.make_state(object);
  for (auto _ : state) benchmark::DoNotOptimize(DcmDataset(open(*object).dataset()).card());
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(copy_in_dcmtk)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

void look_up(benchmark::State& state) {
  const Series series(state.range());
  const ObjectOwner object(DCMNewDDO());
  const PresentationStateOwner presentation = series.make_state(object);
  for (auto _ : state)
    for (const ObjectOwner& image : series.images) {
      double center = 0;
      TPresentationState_attachImage(presentation.get(), image.get(), 0);
      TPresentationState_getCurrentWindowCenter(presentation.get(), &center);
      benchmark::DoNotOptimize(TPresentationState_getFlip(presentation.get()));
    }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(look_up)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace quennic
