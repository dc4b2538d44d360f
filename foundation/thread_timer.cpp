/*
 * Calls a handler periodically from one loop, Clock::Run, which is the body of a TZRThread. The
 * public methods change `start` and `interval` under the mutex, and the loop works out the due
 * time from them anew after each wait. The mutex is free while the handler runs, so the handler
 * may itself stop or restart the timer; `in_handler` tells waiting callers when the call is over.
 * The Clock is shared with the thread's lambda and so lives as long as the loop.
 */
#include "foundation/thread_timer.h"

#include <condition_variable>
#include <optional>
#include <utility>

#include "foundation/log.h"
#include "platform/lock.h"

namespace station {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

struct TZRThreadTimer::Clock {
  const std::string name;
  const Handler on_timer_expired;

  Mutex protect;
  std::condition_variable_any changed;
  milliseconds interval GUARDED_BY(protect);
  // Of the current interval; none when stopped.
  std::optional<steady_clock::time_point> start GUARDED_BY(protect);
  bool in_handler GUARDED_BY(protect) = false;

  void Begin(std::optional<milliseconds> first_interval);
  void Run(std::stop_token stop);
  void CallHandler(std::stop_token stop);
};

void TZRThreadTimer::Clock::Begin(std::optional<milliseconds> first_interval) {
  LogMsgFmt("%s.StartTimer", name);
  const MutexLock lock(protect);
  // Moves the start so that the usual sum gives the first due time: with an interval of 1000 ms
  // and a first one of 200, the start lies 800 ms back and `start + interval` is 200 ms ahead.
  start = steady_clock::now() + first_interval.value_or(interval) - interval;
  changed.notify_all();
}

void TZRThreadTimer::Clock::Run(std::stop_token stop) {
  MutexLock lock(protect);
  while (!stop.stop_requested()) {
    if (!start) {
      changed.wait(lock, stop, [this]() REQUIRES(protect) { return start.has_value(); });
      continue;
    }
    const auto due = *start + interval;
    if (steady_clock::now() < due) {
      // Wakes early when the timer is stopped, when its due time moves or when the thread is asked
      // to end; the loop then looks at everything afresh.
      changed.wait_until(lock, stop, due,
                         [&]() REQUIRES(protect) { return !start || *start + interval != due; });
      continue;
    }
    // Set before the lock is released, so that a WaitForStop that gets the lock next sees the
    // call.
    in_handler = true;
    lock.unlock();
    CallHandler(stop);
    lock.lock();
    in_handler = false;
    // A Stop during the call has emptied `start`, and it must remain so.
    if (start) start = steady_clock::now();
    changed.notify_all();
  }
}

void TZRThreadTimer::Clock::CallHandler(std::stop_token stop) {
  try {
    on_timer_expired(stop);
  } catch (const std::exception& exception) {
    LogMsgFmt("%s.PerformWork - Exception %s", name, exception.what());
    HandleException(exception);
  }
}

// The name is copied into the Clock before it is moved on, as `clock_` is declared, and so
// initialised, before `thread_`.
TZRThreadTimer::TZRThreadTimer(std::string name, milliseconds interval, Handler on_timer_expired,
                               ThreadPriority priority)
    : clock_(new Clock{
          .name = name, .on_timer_expired = std::move(on_timer_expired), .interval = interval}),
      thread_(
          std::move(name), [clock = clock_](std::stop_token stop) { clock->Run(stop); }, priority) {
}

void TZRThreadTimer::StartTimer() {
  clock_->Begin(std::nullopt);
  thread_.Start();
}

void TZRThreadTimer::StartTimer(milliseconds first_interval) {
  clock_->Begin(first_interval);
  thread_.Start();
}

void TZRThreadTimer::ResetTimer() {
  const MutexLock lock(clock_->protect);
  // Doesn't notify: a loop that wakes at the old due time finds the later one and waits again.
  if (clock_->start) clock_->start = steady_clock::now();
}

void TZRThreadTimer::Stop() {
  LogMsgFmt("%s.Stop", clock_->name);
  const MutexLock lock(clock_->protect);
  clock_->start.reset();
  clock_->changed.notify_all();
}

void TZRThreadTimer::WaitForStop() {
  Stop();
  MutexLock lock(clock_->protect);
  clock_->changed.wait(lock, [this]() REQUIRES(clock_->protect) { return !clock_->in_handler; });
}

bool TZRThreadTimer::TryWaitForStop(milliseconds timeout) {
  Stop();
  MutexLock lock(clock_->protect);
  return clock_->changed.wait_for(
      lock, timeout, [this]() REQUIRES(clock_->protect) { return !clock_->in_handler; });
}

void TZRThreadTimer::SetTimerInterval(milliseconds interval) {
  const MutexLock lock(clock_->protect);
  clock_->interval = interval;
  // The new interval counts from the old start: 500 ms into an interval, a change to 300 makes the
  // handler due at once.
  clock_->changed.notify_all();
}

bool TZRThreadTimer::IsActive() const {
  const MutexLock lock(clock_->protect);
  // Shutdown leaves `start` as it is, hence the second condition.
  return clock_->start.has_value() && !thread_.IsTerminated();
}

TZRTerminateState TZRThreadTimer::Shutdown(milliseconds timeout) {
  return thread_.Shutdown(timeout);
}

}  // namespace station
