#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>

#include "foundation/thread.h"

namespace station {

// What a controlled thread does. Only PerformWork must be given.
struct ThreadWork {
  // One unit of work. An exception ends the unit, not the thread.
  std::function<void(std::stop_token)> PerformWork;

  // First and last on the thread; CleanupThread only where InitThread succeeded.
  std::function<void()> InitThread;
  std::function<void()> CleanupThread;

  // Before each unit, on the thread that starts it.
  std::function<void()> DoThreadStart;

  // After each unit. True starts the next one at once.
  std::function<bool()> DoThreadDeactivate;
};

// A worker that sleeps until its owner starts a unit of work, and then sleeps again. Any thread may
// call it; its own work must not wait for it.
class TZRControlledThread : public TZRThread {
 public:
  TZRControlledThread(std::string name, ThreadWork work,
                      ThreadPriority priority = ThreadPriority::Normal);

  // Starts a unit of work. While another one runs, waits for its end, but at most a second: units
  // don't queue up.
  void PerformWorkStart();

  // The same with another limit. False when the thread was not ready in time for its first unit,
  // or has been asked to end.
  bool TryStart(std::chrono::milliseconds timeout);

  // Leaves a running unit alone.
  void StartIfNotActive();

  // Whether a unit of work runs.
  bool IsActive() const;

  void WaitForStop();
  bool TryWaitForStop(std::chrono::milliseconds timeout);

  // How long the current unit has taken; 0 between units.
  std::chrono::milliseconds GetPerformWorkTimeInMS() const;

  // Whether that is more than the limit; then the log tells, too.
  bool IsThreadStuck(std::chrono::milliseconds limit) const;

 private:
  class Cycles;
  TZRControlledThread(std::string name, std::shared_ptr<Cycles> cycles, ThreadPriority priority);

  std::shared_ptr<Cycles> cycles_;
};

}  // namespace station
