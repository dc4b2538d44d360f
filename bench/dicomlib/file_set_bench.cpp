// Listing the files of a large series in a DICOMDIR, beside DCMTK and beside only reading them.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <string>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcddirif.h"
#include "quennic.hpp"
#include "tests/support/temp_folder.h"

namespace {

using quennic::DicomDirOwner;
using quennic::ObjectOwner;

class Series {
 public:
  explicit Series(std::int64_t size) {
    const ObjectOwner object(DCMNewDDO());
    DcmItem* dataset = DCMGetDICOMDataset(object.get());
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0060, "CT");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Doe^Jane");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0020, "4711");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000D, "1.1");
    DCMSetDICOMTagStr(dataset, 0x0020, 0x000E, "1.2");
    for (std::int64_t i = 0; i < size; ++i) {
      const std::string number = std::to_string(i);
      DCMSetDICOMTagStr(dataset, 0x0008, 0x0018, ("1.3." + number).c_str());
      DCMSetDICOMTagStr(dataset, 0x0020, 0x0013, number.c_str());
      names.push_back("IM" + number);
      DCMSaveDDO(object.get(), path(names.back()).c_str());
    }
  }

  std::string path(const std::string& name) const { return (folder / name).string(); }

  station::TempFolder folder;
  std::vector<std::string> names;
};

void list_here(benchmark::State& state) {
  const Series series(state.range());
  for (auto _ : state) {
    const DicomDirOwner directory(DCMNewDicomDir(series.folder.Path().c_str(), nullptr));
    for (const std::string& name : series.names)
      DCMAddDicomDir(directory.get(), series.path(name).c_str(), name.c_str());
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(list_here)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

void list_in_dcmtk(benchmark::State& state) {
  const Series series(state.range());
  for (auto _ : state) {
    DicomDirInterface directory;
    directory.enableInventMode();
    directory.disableConsistencyCheck();
    directory.createNewDicomDir(DicomDirInterface::AP_GeneralPurpose,
                                series.path("DICOMDIR").c_str());
    for (const std::string& name : series.names)
      directory.addDicomFile(name.c_str(), series.folder.Path().c_str());
  }
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(list_in_dcmtk)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

void only_read(benchmark::State& state) {
  const Series series(state.range());
  for (auto _ : state)
    for (const std::string& name : series.names)
      benchmark::DoNotOptimize(ObjectOwner(DCMReadDDO(series.path(name).c_str(), -1)));
  state.SetItemsProcessed(state.iterations() * state.range());
}
BENCHMARK(only_read)->Arg(500)->Arg(2000)->Unit(benchmark::kMillisecond);

}  // namespace
