// A study given to another patient gets new file names: 1,000 images of half a megabyte, linked as
// within a volume and copied as between two.

#include <benchmark/benchmark.h>

#include <cstddef>
#include <span>
#include <vector>

#include "data/storage/atomic_file.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

constexpr int kImages = 1000;

void CopyStudy(benchmark::State& state,
               void (*copy)(const std::filesystem::path& from, const std::filesystem::path& to)) {
  const TempFolder folder;
  const std::vector<std::byte> image(512 * 1024, std::byte{7});
  std::filesystem::create_directory(folder / "old");
  for (int i = 0; i < kImages; ++i) {
    ReplaceFile(std::span(image), folder / "old" / std::to_string(i));
  }
  int round = 0;
  for (auto _ : state) {
    const std::string name = "new" + std::to_string(++round);
    std::filesystem::create_directory(folder / name);
    for (int i = 0; i < kImages; ++i) {
      copy(folder / "old" / std::to_string(i), folder / name / std::to_string(i));
    }
    SyncFolder(folder / name);
    state.PauseTiming();
    std::filesystem::remove_all(folder / name);
    state.ResumeTiming();
  }
}

BENCHMARK_CAPTURE(CopyStudy, linked, [](const auto& from, const auto& to) { LinkFile(from, to); })
    -> UseRealTime() -> Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CopyStudy, copied, [](const auto& from, const auto& to) {
  ReplaceFile(from, to);
}) -> UseRealTime() -> Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station
