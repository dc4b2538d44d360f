#include <benchmark/benchmark.h>

#include <deque>
#include <string>

#include "foundation/config/config_storage.h"
#include "platform/registry_store.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

constexpr const char* kPath = R"(\SOFTWARE\Tolvane\PACS\Server)";

ConfigStorage StorageIn(const std::filesystem::path& folder) {
  const TZRRegistry machine(std::make_shared<RegistryStore>(folder), RegistryRoot::Machine, kPath,
                            rv64Bit);
  return {machine, machine.At(RegistryRoot::User, kPath)};
}

struct FontSettings {
  FontSettings() {
    storage.table.Change(ConfigUser::System, {.Item = "Font Name", .StrValue = "Arial"});
  }

  TempFolder folder;
  ConfigStorage storage = StorageIn(folder.Path());
  ConfigStores stores = storage.Stores();
  IZRString row{stores.station, "Font Name", "Arial"};
  IZRString registry{stores.seeded_key, "Font Name", "Arial"};
  IZRInteger size{stores.station, "Font Size", 8};
  std::string in_a_struct = "Arial";
};

// The peer: the text in a struct.
void ReadStructMember(benchmark::State& state) {
  FontSettings settings;
  for (auto _ : state) {
    benchmark::DoNotOptimize(settings);
    std::string value = settings.in_a_struct;
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(ReadStructMember);

template <auto kSetting>
void ReadSetting(benchmark::State& state) {
  static const FontSettings settings;
  for (auto _ : state) {
    auto value = (settings.*kSetting).GetValue();
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(ReadSetting<&FontSettings::size>)->Name("ReadSetting/number")->ThreadRange(1, 4);
BENCHMARK(ReadSetting<&FontSettings::row>)->Name("ReadSetting/text")->ThreadRange(1, 4);
BENCHMARK(ReadSetting<&FontSettings::registry>)->Name("ReadSetting/registry_text");

// As many as the station has, each read for the first time from a registry that holds them all.
constexpr int kSettings = 1041;

std::string Name(int number) {
  return "Name of the setting with number " + std::to_string(number);
}

const TempFolder& FilledRegistry() {
  static const TempFolder folder;
  std::string text =
      "Windows Registry Editor Version 5.00\n\n[HKEY_LOCAL_MACHINE" + std::string(kPath) + "]\n";
  for (int i = 0; i < kSettings; ++i) text += '"' + Name(i) + "\"=dword:00000001\n";
  WriteWholeFile(folder / "machine.reg", text);
  return folder;
}

void OpenSettings(benchmark::State& state) {
  const TempFolder& folder = FilledRegistry();
  for (auto _ : state) {
    ConfigStorage storage = StorageIn(folder.Path());
    const ConfigStores stores = storage.Stores();
    std::deque<IZRInteger> settings;
    int sum = 0;
    for (int i = 0; i < kSettings; ++i) {
      sum += settings.emplace_back(stores.machine_key, Name(i)).GetValue();
    }
    if (sum != kSettings) state.SkipWithError("A setting was not read");
  }
}
BENCHMARK(OpenSettings)->Unit(benchmark::kMicrosecond);

// The limit: reading the file.
void ReadRegistryFile(benchmark::State& state) {
  const TempFolder& folder = FilledRegistry();
  for (auto _ : state) benchmark::DoNotOptimize(ReadWholeFile(folder / "machine.reg"));
}
BENCHMARK(ReadRegistryFile)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace station
