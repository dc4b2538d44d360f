#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>

#include "foundation/thread.h"

namespace station {

// Calls a handler on a thread of its own each time an interval has passed, measured from the start
// or from the end of the last call. An exception of the handler is logged, and the timer goes on.
class TZRThreadTimer {
 public:
  using Handler = std::function<void(std::stop_token)>;

  TZRThreadTimer(std::string name, std::chrono::milliseconds interval, Handler on_timer_expired,
                 ThreadPriority priority = ThreadPriority::Lower);

  // The interval begins now, also where the timer runs already. The first one may differ.
  void StartTimer();
  void StartTimer(std::chrono::milliseconds first_interval);

  // As StartTimer, but leaves a stopped timer alone.
  void ResetTimer();

  // No call begins after this. WaitForStop also waits for the end of a running one, so the handler
  // itself can't call it.
  void Stop();
  void WaitForStop();
  bool TryWaitForStop(std::chrono::milliseconds timeout);

  // Holds from the current interval on.
  void SetTimerInterval(std::chrono::milliseconds interval);

  bool IsActive() const;

  // Ends the thread for good, as the destructor does, but within a limit.
  TZRTerminateState Shutdown(std::chrono::milliseconds timeout = std::chrono::seconds(10));

 private:
  struct Clock;
  std::shared_ptr<Clock> clock_;
  TZRThread thread_;
};

}  // namespace station
