// A log line against a plain write of the same bytes.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "foundation/files.h"
#include "foundation/log.h"
#include "foundation/singleton_logger.h"

namespace station {
namespace {

constexpr std::string_view kLine =
    "2026-12-21 12:00:00.123 [4711]: TZRDLLServer.DispatchMessage - GetPriorities - (Memory "
    "123456789)\r\n";

void PlainWrite(benchmark::State& state) {
  static int file = -1;
  static std::filesystem::path name;
  if (state.thread_index() == 0) {
    name = ZRGetTempFileName("log");
    file = ::open(name.c_str(), O_WRONLY | O_APPEND | O_CREAT, 0600);
  }
  for (auto _ : state) benchmark::DoNotOptimize(::write(file, kLine.data(), kLine.size()));
  if (state.thread_index() == 0) {
    ::close(file);
    std::filesystem::remove(name);
  }
}

void LogLine(benchmark::State& state) {
  static std::filesystem::path name;
  if (state.thread_index() == 0) {
    name = ZRGetTempFileName("log");
    InitializeLogging();
    TZRSingletonLogger::GetInstance().SetFileName(name);
  }
  for (auto _ : state) LogMsgFmt("TZRDLLServer.DispatchMessage - %s", "GetPriorities");
  if (state.thread_index() == 0) {
    FinalizeLogging();
    std::filesystem::remove(name);
  }
}

BENCHMARK(PlainWrite)->Threads(1)->Threads(8)->UseRealTime();
BENCHMARK(LogLine)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace station
