// CT slices that programs hand over one by one, beside the import of the same files from a folder;
// and the way back, from the files to a database.

#include <benchmark/benchmark.h>

#include <memory>
#include <thread>
#include <vector>

#include "contract/object_storage_service.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/bulk_import.h"
#include "dicom/import/regeneration.h"
#include "host/server_connection.h"
#include "host/startup.h"
#include "tests/support/ct_image.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

constexpr int kSlices = 120;

struct Slices {
  Slices() {
    for (int i = 1; i <= kSlices; ++i) {
      const auto object = CTImage{.InstanceNumber = i, .Size = 512}.Make();
      object->SaveToFile(folder / std::to_string(i));
      const std::vector<std::byte> bytes = object->ToBytes();
      objects.emplace_back().assign(bytes.begin(), bytes.end());
    }
  }
  TempFolder folder;
  std::vector<Binary> objects;
};
const Slices& AllSlices() {
  static const Slices slices;
  return slices;
}

// An empty station whose database is as safe as in practice.
class EmptyStation {
 public:
  explicit EmptyStation(const std::filesystem::path& images) {
    setenv("STATION_REGISTRY", home_.Path().c_str(), 1);
    FirebirdAttachment::SetDurable(database_.Login(), true);
    InitializeHandler({.DBName = database_.Name()});
    StartupHandler();
    GlobalDICOMFileSystem().Update({{.ID = "MAIN", .BasePath = images}});
  }
  ~EmptyStation() { TerminateHandler(); }

 private:
  const TempFolder home_;
  const TestDatabase database_;
};

void StoreByCallers(benchmark::State& state) {
  const Slices& slices = AllSlices();
  const int callers = static_cast<int>(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    const TempFolder images;
    auto station = std::make_unique<EmptyStation>(images.Path());
    state.ResumeTiming();
    std::vector<std::jthread> threads;
    for (int caller = 0; caller < callers; ++caller) {
      threads.emplace_back([&, caller] {
        const TZRServerConnectionImpl connection = ServerConnection();
        CoObjectStorageService storage(connection);
        for (int i = caller; i < kSlices; i += callers) {
          if (storage.StoreObject(slices.objects[i], "").StoreStatus != TStoreStatus::ssSuccess) {
            state.SkipWithError("an object was refused");
          }
        }
      });
    }
    threads.clear();
    state.PauseTiming();
    station.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(StoreByCallers)
    ->Arg(1)
    ->Arg(8)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

void ImportFolder(benchmark::State& state) {
  const Slices& slices = AllSlices();
  for (auto _ : state) {
    state.PauseTiming();
    const TempFolder images;
    auto station = std::make_unique<EmptyStation>(images.Path());
    state.ResumeTiming();
    BulkImport import({}, [](const auto&, const ImportResult&) {});
    for (int i = 1; i <= kSlices; ++i) import.Add(slices.folder / std::to_string(i));
    import.Finish();
    state.PauseTiming();
    station.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(ImportFolder)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

void RegenerateDatabase(benchmark::State& state) {
  const Slices& slices = AllSlices();
  const TempFolder images;
  {
    const EmptyStation first(images.Path());
    BulkImport import({}, [](const auto&, const ImportResult&) {});
    for (int i = 1; i <= kSlices; ++i) import.Add(slices.folder / std::to_string(i));
    import.Finish();
  }
  for (auto _ : state) {
    state.PauseTiming();
    auto station = std::make_unique<EmptyStation>(images.Path());
    state.ResumeTiming();
    Regeneration().Start({"MAIN"}, 0);
    while (!Regeneration().IsStopped()) std::this_thread::yield();
    state.PauseTiming();
    if (Regeneration().GetStatus("MAIN").Processed != kSlices)
      state.SkipWithError("files are left");
    station.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(RegenerateDatabase)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
