// A selection of many images. It must grow with their number alone.

#include <fmt/format.h>

#include <benchmark/benchmark.h>

#include "dicom/documents/sr_editing.h"

namespace station {
namespace {

std::shared_ptr<TZRDicomKO> SelectImages(int count) {
  auto selection = CreateNewKO({.PatientID = "1", .StudyInstanceUID = "1.2.3"});
  selection->SetTitle("For Referring Provider");
  const std::uint64_t root = selection->SRAttribute.Content().front().NodeID;
  std::vector<NewContentItem> images;
  for (int i = 0; i < count; ++i) {
    images.push_back({{.ValueType = QUENNIC_CONTENT_IMAGE,
                       .RefSOPClassUID = "1.2.840.10008.5.1.4.1.1.2",
                       .RefSOPInstanceUID = fmt::format("1.2.3.4.{}", i + 1)},
                      {.StudyInstanceUID = "1.2.3", .SeriesInstanceUID = "1.2.3.4"}});
  }
  AddContentItems(selection->SRAttribute, root, QUENNIC_ADD_BELOW, images);
  return selection;
}

void SelectKeyImages(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(SelectImages(state.range(0)));
}
BENCHMARK(SelectKeyImages)->Arg(100)->Arg(400)->Arg(1600)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
