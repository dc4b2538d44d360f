#include "foundation/controlled_thread.h"

#include <condition_variable>
#include <optional>
#include <utility>

#include "foundation/exceptions.h"
#include "foundation/log.h"
#include "platform/lock.h"

namespace station {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using std::chrono::steady_clock;

// What worker and owners share. The functions of the work run without the lock, so they may use
// whatever the callers of the thread hold.
class TZRControlledThread::Cycles {
 public:
  Cycles(std::string name, ThreadWork work) : name_(std::move(name)), work_(std::move(work)) {}

  void Run(std::stop_token stop);  // the worker

  bool Start(std::stop_token stop, std::optional<milliseconds> timeout);
  bool WaitForStop(milliseconds timeout);
  bool IsActive() const;
  milliseconds WorkTime() const;

 private:
  enum class Phase {
    Preparing,  // not ready for the first unit of work
    Idle,       // ready for the next
    Starting,   // an owner prepares it
    Active,
    Finishing,  // the worker decides whether another follows
    Ended
  };

  void Enter(Phase phase);
  bool WaitForUnit(std::stop_token stop);
  void PerformUnit(std::stop_token stop);
  bool Reactivates();
  template <typename F>
  void Attempt(F&& step);

  const std::string name_;
  const ThreadWork work_;

  mutable Mutex protect_;
  std::condition_variable_any changed_;
  Phase phase_ GUARDED_BY(protect_) = Phase::Preparing;
  int unit_ GUARDED_BY(protect_) = 0;
  std::optional<steady_clock::time_point> work_start_ GUARDED_BY(protect_);
};

void TZRControlledThread::Cycles::Enter(Phase phase) {
  {
    const MutexLock lock(protect_);
    if (phase_ == Phase::Ended) return;
    phase_ = phase;
    if (phase == Phase::Active) ++unit_;
  }
  changed_.notify_all();
}

void TZRControlledThread::Cycles::Run(std::stop_token stop) {
  struct AtEnd {
    Cycles& cycles;
    ~AtEnd() { cycles.Enter(Phase::Ended); }
  } const at_end{*this};

  if (work_.InitThread) work_.InitThread();
  while (WaitForUnit(stop)) {
    do {
      PerformUnit(stop);
    } while (!stop.stop_requested() && Reactivates());
  }
  if (work_.CleanupThread) work_.CleanupThread();
}

bool TZRControlledThread::Cycles::WaitForUnit(std::stop_token stop) {
  Enter(Phase::Idle);
  MutexLock lock(protect_);
  changed_.wait(lock, stop, [this]() REQUIRES(protect_) { return phase_ == Phase::Active; });
  return !stop.stop_requested();
}

void TZRControlledThread::Cycles::PerformUnit(std::stop_token stop) {
  const auto start = steady_clock::now();
  const auto set_work_start = [this](auto value) {
    const MutexLock lock(protect_);
    work_start_ = value;
  };
  LogMsgFmt("%s.RunThread - PerformWork Start", name_);
  set_work_start(start);
  Attempt([&] { work_.PerformWork(stop); });
  set_work_start(std::nullopt);
  const auto time = std::chrono::duration_cast<milliseconds>(steady_clock::now() - start);
  LogMsgFmt("%s.RunThread - PerformWork End - Time %d ms", name_, time.count());
}

bool TZRControlledThread::Cycles::Reactivates() {
  Enter(Phase::Finishing);
  bool reactivate = false;
  Attempt([&] {
    reactivate = work_.DoThreadDeactivate && work_.DoThreadDeactivate();
    if (reactivate && work_.DoThreadStart) work_.DoThreadStart();
  });
  if (reactivate) Enter(Phase::Active);
  return reactivate;
}

template <typename F>
void TZRControlledThread::Cycles::Attempt(F&& step) {
  try {
    step();
  } catch (const std::exception& exception) {
    LogMsgFmt("%s.RunThread -  Exception %s, %s", name_, ClassName(exception), exception.what());
    if (!dynamic_cast<const EAbort*>(&exception)) HandleException(exception);
  }
}

bool TZRControlledThread::Cycles::Start(std::stop_token stop, std::optional<milliseconds> timeout) {
  MutexLock lock(protect_);
  // A unit that begins after this call does what the caller wants, also if another one has started
  // it.
  const auto settled = [this, unit = unit_]() REQUIRES(protect_) {
    return phase_ == Phase::Idle || phase_ == Phase::Starting || phase_ == Phase::Ended ||
           unit_ != unit;
  };
  while (!changed_.wait_for(lock, stop, timeout.value_or(1s), settled)) {
    if (stop.stop_requested()) return false;
    if (phase_ != Phase::Preparing) return true;  // units of work don't queue up
    if (timeout) return false;
  }
  if (phase_ != Phase::Idle) return phase_ != Phase::Ended;
  phase_ = Phase::Starting;
  lock.unlock();
  try {
    if (work_.DoThreadStart) work_.DoThreadStart();
  } catch (...) {
    Enter(Phase::Idle);
    throw;
  }
  Enter(Phase::Active);
  return true;
}

bool TZRControlledThread::Cycles::WaitForStop(milliseconds timeout) {
  MutexLock lock(protect_);
  return changed_.wait_for(lock, timeout, [this]() REQUIRES(protect_) {
    return phase_ == Phase::Idle || phase_ == Phase::Ended;
  });
}

bool TZRControlledThread::Cycles::IsActive() const {
  const MutexLock lock(protect_);
  return phase_ == Phase::Active;
}

milliseconds TZRControlledThread::Cycles::WorkTime() const {
  const MutexLock lock(protect_);
  if (!work_start_) return 0ms;
  return std::chrono::duration_cast<milliseconds>(steady_clock::now() - *work_start_);
}

TZRControlledThread::TZRControlledThread(std::string name, ThreadWork work, ThreadPriority priority)
    : TZRControlledThread(name, std::make_shared<Cycles>(name, std::move(work)), priority) {}

TZRControlledThread::TZRControlledThread(std::string name, std::shared_ptr<Cycles> cycles,
                                         ThreadPriority priority)
    : TZRThread(
          std::move(name), [cycles](std::stop_token stop) { cycles->Run(stop); }, priority),
      cycles_(std::move(cycles)) {}

void TZRControlledThread::PerformWorkStart() {
  Start();
  cycles_->Start(StopToken(), std::nullopt);
  LogMsgFmt("%s.PerformWorkStart - End - ThreadID %d", Name(), ThreadID());
}

bool TZRControlledThread::TryStart(milliseconds timeout) {
  Start();
  const bool result = cycles_->Start(StopToken(), timeout);
  LogMsgFmt("%s.TryStart - Result %s - End", Name(), result ? "True" : "False");
  return result;
}

void TZRControlledThread::StartIfNotActive() {
  if (!IsActive()) PerformWorkStart();
}

bool TZRControlledThread::IsActive() const {
  return cycles_->IsActive();
}

void TZRControlledThread::WaitForStop() {
  while (!TryWaitForStop(1min))
    LogMsgFmt("%s.WaitForStop - TryWaitForStop - timed out after %d ms, repeating", Name(), 60000);
}

bool TZRControlledThread::TryWaitForStop(milliseconds timeout) {
  return !IsThreadRunning() || cycles_->WaitForStop(timeout);
}

milliseconds TZRControlledThread::GetPerformWorkTimeInMS() const {
  return cycles_->WorkTime();
}

bool TZRControlledThread::IsThreadStuck(milliseconds limit) const {
  if (GetPerformWorkTimeInMS() <= limit) return false;
  LogMsgFmt("%s is stuck as it is taking longer than %d seconds to complete", Name(),
            std::chrono::duration_cast<std::chrono::seconds>(limit).count());
  return true;
}

}  // namespace station
