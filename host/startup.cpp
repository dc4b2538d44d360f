#include "host/startup.h"

#include <fmt/format.h>
#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <ranges>
#include <tuple>
#include <vector>

#include "foundation/log.h"
#include "foundation/singleton_logger.h"
#include "host/event_log.h"
#include "host/forked_process.h"
#include "platform/lock.h"

namespace station {
namespace {

using Definition = StartupStep::Definition;

// Steps register while the library is loaded, in an order that only the linker knows.
std::vector<Definition>& RegisteredSteps() {
  static std::vector<Definition> steps;
  return steps;
}

std::vector<Definition> StepsInOrder(bool disc_writing) {
  std::vector<Definition> steps = RegisteredSteps();
  if (disc_writing) std::erase_if(steps, [](const auto& step) { return !step.in_disc_writing; });
  std::ranges::sort(steps, {}, [](const auto& step) { return std::tuple(step.phase, step.name); });
  return steps;
}

std::atomic<bool> has_been_up = false;
std::atomic<bool> is_forked = false;
[[maybe_unused]] const int fork_watch =
    pthread_atfork(nullptr, nullptr, [] { is_forked = has_been_up.load(); });

// The steps that are up, in their order.
struct Station {
  Mutex lifecycle;
  std::vector<Definition> steps GUARDED_BY(lifecycle);
};

Station& TheStation() {
  static Station station;
  return station;
}

void TakeDown(std::vector<Definition>& steps) noexcept {
  for (; !steps.empty(); steps.pop_back()) {
    const Definition& step = steps.back();
    if (!step.terminate) continue;
    LogMsgFmt("TApplicationEventHandler.TerminateExtensionHandler - %s - Start", step.name);
    try {
      step.terminate();
      LogMsgFmt("TApplicationEventHandler.TerminateExtensionHandler - %s - End", step.name);
    } catch (const std::exception& error) {
      LogMsgFmt("TerminateHandler - Exception %s", error.what());
    }
  }
}

}  // namespace

StartupStep::StartupStep(const Definition& definition) {
  RegisteredSteps().push_back(definition);
}

void InitializeHandler(const StationOptions& options) {
  Station& station = TheStation();
  const MutexLock lock(station.lifecycle);
  if (!station.steps.empty()) return;
  has_been_up = true;
  LogMsg("InitializeHandler - Start");
  for (const auto& step : StepsInOrder(options.disc_writing)) {
    LogMsgFmt("ZRStartup.Viewer - %s - Start", step.name);
    station.steps.push_back(step);
    try {
      if (step.initialize) step.initialize(options);
    } catch (const std::exception& error) {
      const std::string log = TZRSingletonLogger::GetInstance().FileName().native();
      LogDBError(fmt::format("The station did not start: {}{}", error.what(),
                             log.empty() ? log : "\nIts log is " + log));
      TakeDown(station.steps);
      throw;
    }
    LogMsgFmt("ZRStartup.Viewer - %s - End", step.name);
  }
  LogMsg("InitializeHandler - End");
}

void StartupHandler() {
  Station& station = TheStation();
  const MutexLock lock(station.lifecycle);
  LogMsg("StartupHandler - Start");
  for (const auto& step : station.steps) {
    if (step.startup) step.startup();
  }
  LogMsg("StartupHandler - End");
}

void TerminateHandler() noexcept {
  Station& station = TheStation();
  const MutexLock lock(station.lifecycle);
  LogMsg("TerminateHandler - Start");
  TakeDown(station.steps);
  LogMsg("TerminateHandler - End");
}

bool IsForkedFromStation() {
  return is_forked;
}

}  // namespace station
