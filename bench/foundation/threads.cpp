// One unit of work on a sleeping thread, from its start to its end, against a new std::jthread.

#include <benchmark/benchmark.h>

#include <thread>

#include "foundation/controlled_thread.h"

namespace station {
namespace {

void StdThread(benchmark::State& state) {
  int units = 0;
  for (auto _ : state) std::jthread([&] { ++units; }).join();
  benchmark::DoNotOptimize(units);
}

void ControlledThread(benchmark::State& state) {
  int units = 0;
  TZRControlledThread thread("Bench", {.PerformWork = [&](std::stop_token) { ++units; }});
  for (auto _ : state) {
    thread.PerformWorkStart();
    thread.WaitForStop();
  }
  if (units != state.iterations()) state.SkipWithError("Units of work are missing");
}

BENCHMARK(StdThread)->UseRealTime();
BENCHMARK(ControlledThread)->UseRealTime();

}  // namespace
}  // namespace station
