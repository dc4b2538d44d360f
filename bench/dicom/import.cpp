// A folder of CT slices on its way into the station, beside the two steps that no import can do
// without: encoding the pixels, and writing the file so that a power cut spares it.

#include <benchmark/benchmark.h>

#include <cstdlib>
#include <filesystem>

#include "data/storage/atomic_file.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/import/bulk_import.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/singleton_logger.h"
#include "host/startup.h"
#include "tests/support/ct_image.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

constexpr int kSlices = 2000;
constexpr int kSlicesInSeries = 250;

// The slices of eight series, as a scanner writes them or as an archive does.
std::filesystem::path WriteDisc(const std::filesystem::path& folder, bool compressed) {
  CTImage slice{.Size = 512};
  for (int i = 0; i < kSlices; ++i) {
    const std::string series = std::to_string(i / kSlicesInSeries + 1);
    slice.PatientID = "P" + series;
    slice.StudyInstanceUID = "1.2.3." + series;
    slice.SeriesInstanceUID = slice.StudyInstanceUID + ".1";
    slice.InstanceNumber = i % kSlicesInSeries + 1;
    const auto object = slice.Make();
    if (compressed) object->Compress({});
    object->SaveToFile(folder / ("S" + series) / std::to_string(slice.InstanceNumber));
  }
  return folder;
}

const std::filesystem::path& Disc(bool compressed) {
  static const TempFolder folder;
  static const std::filesystem::path native = WriteDisc(folder / "native", false);
  if (!compressed) return native;
  static const std::filesystem::path small = WriteDisc(folder / "compressed", true);
  return small;
}

void CountSlices(benchmark::State& state, int slices) {
  state.counters["per minute"] =
      benchmark::Counter(60.0 * slices, benchmark::Counter::kIsIterationInvariantRate);
}

// Counted by the processor time of all threads: what a core alone would do in a minute. The station
// keeps native pixels as JPEG 2000, or, where it is set up so, as lossless JPEG.
void ImportFolder(benchmark::State& state) {
  const std::filesystem::path& disc = Disc(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    const TempFolder home;
    setenv("STATION_REGISTRY", home.Path().c_str(), 1);
    TZRSingletonLogger::GetInstance().SetFileName(home / "station.log");
    const TestDatabase database;
    FirebirdAttachment::SetDurable(database.Login(), true);
    InitializeHandler({.DBName = database.Name()});
    GlobalDICOMFileSystem().Update({{.ID = "MAIN", .BasePath = home.Path()}});
    Configuration().Dicom().DicomDefaultStoreTransferSyntaxUID.SetValue(
        state.range(1) ? "1.2.840.10008.1.2.4.70" : "1.2.840.10008.1.2.4.90");
    int failed = 0;
    state.ResumeTiming();
    {
      BulkImport import({.update_rows = false}, [&](const auto&, const ImportResult& result) {
        failed += result.status != TStoreStatus::ssSuccess;
      });
      for (const auto& entry : std::filesystem::recursive_directory_iterator(disc)) {
        if (entry.is_regular_file()) import.Add(entry.path());
      }
      import.Finish();
    }
    state.PauseTiming();
    if (failed > 0) state.SkipWithError("objects were refused");
    TerminateHandler();
    state.ResumeTiming();
  }
  CountSlices(state, kSlices);
}
BENCHMARK(ImportFolder)
    ->ArgNames({"compressed", "jpeg"})
    ->Args({0, 0})
    ->Args({0, 1})
    ->Args({1, 0})
    ->Iterations(1)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

void EncodeAlone(benchmark::State& state) {
  const std::string file = Disc(false) / "S1" / "1";
  for (auto _ : state) ReadDicomObject(file)->Compress({});
  CountSlices(state, 1);
}
BENCHMARK(EncodeAlone)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

void WriteAlone(benchmark::State& state) {
  const TempFolder folder;
  const auto object = ReadDicomObject(Disc(false) / "S1" / "1");
  object->Compress({});
  const std::vector<std::byte> bytes = object->ToBytes();
  int number = 0;
  for (auto _ : state) {
    ReplaceFile(std::span<const std::byte>(bytes), folder / std::to_string(++number));
  }
  CountSlices(state, 1);
}
BENCHMARK(WriteAlone)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace station
