/*
 * Runs a body once on a std::thread and lets other threads ask it to stop, wait for its end and
 * find it by its system number. The State is shared between the TZRThread and the running lambda,
 * so a detached thread still has it. A stop request goes in through the stop source; the end comes
 * back through a promise, whose shared future can be waited on repeatedly. Exceptions caught from
 * the body go to HandleException, which finds the thread's flag through a thread-local pointer.
 */
#include "foundation/thread.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <future>
#include <utility>
#include <vector>

#include "dicomlib/c_locale.h"
#include "foundation/exceptions.h"
#include "foundation/log.h"
#include "platform/lock.h"

namespace station {

using namespace std::chrono_literals;

struct TZRThread::State {
  std::string name;
  Body body;
  ThreadPriority priority;
  std::stop_source stop;
  std::atomic<int> thread_id{0};
  std::atomic<bool> started{false};
  std::atomic<bool> given_up{false};
  std::atomic<bool> exception_flag{false};
  std::promise<void> end;
  // Must stay below `end`, since members are initialised in the order of their declaration.
  std::shared_future<void> ended{end.get_future()};

  bool EndsWithin(std::chrono::milliseconds timeout) const {
    return ended.wait_for(timeout) == std::future_status::ready;
  }
};

namespace {

struct {
  Mutex protect;
  std::vector<TZRThread*> threads GUARDED_BY(protect);
} thread_list;

std::atomic<std::shared_ptr<const SystemLog>> system_log;

std::atomic<std::int64_t> exception_count = 0;

// Set by Execute; on a thread that TZRThread didn't start it stays null, and HandleException then
// has no flag to set.
thread_local std::atomic<bool>* this_threads_exception_flag = nullptr;

}  // namespace

TZRThread::TZRThread(std::string name, Body body, ThreadPriority priority)
    : state_(new State{std::move(name), std::move(body), priority}) {
  const MutexLock lock(thread_list.protect);
  thread_list.threads.push_back(this);
}

TZRThread::~TZRThread() {
  {
    // Leaves the list first, so that GetThread can't hand out this object while the destructor
    // waits below. The lock is released before that wait.
    const MutexLock lock(thread_list.protect);
    std::erase(thread_list.threads, this);
  }
  TerminateAndSignal();
  if (!thread_.joinable()) return;
  // A joinable std::thread that is destroyed ends the process, so it is either detached or joined.
  // Only a thread that was given up and still runs is detached; one that has ended since is joined
  // without delay.
  if (state_->given_up && !state_->EndsWithin(0ms))
    thread_.detach();
  else
    thread_.join();
}

void TZRThread::Start() {
  std::call_once(started_, [this] {
    // Copies the shared pointer and doesn't capture `this`, because the body may outlast the
    // object. If the thread can't be created, the exception leaves `started` false and a later
    // Start tries again.
    thread_ = std::thread([state = state_] { Execute(*state); });
    state_->started = true;
  });
}

void TZRThread::Execute(State& thread) {
  const quennic::CLocale locale;
  thread.thread_id = ::gettid();
  this_threads_exception_flag = &thread.exception_flag;
  if (thread.priority != ThreadPriority::Normal)  // Linux takes this for the calling thread alone
    ::setpriority(PRIO_PROCESS, 0, thread.priority == ThreadPriority::Lower ? 5 : 10);

  LogMsgFmt("%s.Execute - Start", thread.name);
  try {
    // A stop that was requested before the thread got here skips the body altogether.
    if (!thread.stop.stop_requested()) thread.body(thread.stop.get_token());
    LogMsgFmt("%s.Execute - Completed Init, Run, Cleanup Cycle", thread.name);
  } catch (const std::exception& exception) {
    LogMsgFmt("%s.Execute - Exception %s", thread.name, exception.what());
    HandleException(exception);
  }
  LogMsgFmt("%s.Execute - End - Handle %d", thread.name, thread.thread_id.load());
  // Comes last: whoever sees the future ready knows that the body has returned and its exception
  // has been handled.
  thread.end.set_value();
}

TZRTerminateState TZRThread::Shutdown(std::chrono::milliseconds timeout) {
  LogMsgFmt("%s.Shutdown - Start - ThreadID %d", Name(), ThreadID());
  TerminateAndSignal();
  TZRTerminateState result = tsFinished;
  // A thread that ends at once gets the time to do so.
  if (IsThreadRunning() && !state_->EndsWithin(std::max(timeout, 200ms))) {
    // The exchange tells the first timeout from later ones: the first call returns tsTimeout, the
    // next one that also runs out returns tsAbandoned. A timeout of 0 still waits 200 ms, and a
    // thread that was never started counts as finished.
    result = state_->given_up.exchange(true) ? tsAbandoned : tsTimeout;
    LogMsgFmt("%s.Shutdown - WaitForTerminate timeout", Name());
  }
  LogMsgFmt("%s.Shutdown - End", Name());
  return result;
}

void TZRThread::TerminateAndSignal() {
  state_->stop.request_stop();
}

bool TZRThread::IsTerminated() const {
  return state_->stop.stop_requested();
}

bool TZRThread::IsThreadRunning() const {
  return state_->started && !state_->EndsWithin(0ms);
}

const std::string& TZRThread::Name() const {
  return state_->name;
}

int TZRThread::ThreadID() const {
  return state_->thread_id;
}

bool TZRThread::ExceptionFlag() const {
  return state_->exception_flag;
}

std::stop_token TZRThread::StopToken() const {
  return state_->stop.get_token();
}

void HandleException(const std::exception& exception) {
  const std::int64_t count = ++exception_count;
  const std::string class_name = ClassName(exception);
  const bool is_failure = !dynamic_cast<const EAbort*>(&exception);
  // Each handled exception overwrites the flag, so an EAbort after a failure clears it.
  if (this_threads_exception_flag) *this_threads_exception_flag = is_failure;
  if (!is_failure) {
    LogMsgFmt("TZRThread.HandleException - %s", class_name);
    return;
  }
  LogMsgFmt("TZRThread.HandleException - Count:%d Exception %s, Class: %s", count, exception.what(),
            class_name);
  try {
    // The loaded pointer keeps the function alive during the call, even when SetSystemLog replaces
    // it meanwhile. What the function throws is only logged, not handled again, which would lead
    // back here.
    if (const auto log = system_log.load()) (*log)(exception.what());
  } catch (const std::exception& second) {
    LogMsgFmt("TZRThread.HandleException - Exception inside exception handling code: Exception %s",
              second.what());
  }
}

void SetSystemLog(SystemLog log) {
  // An empty function is stored as null, which HandleException checks before it calls.
  system_log = log ? std::make_shared<const SystemLog>(std::move(log)) : nullptr;
}

TZRThread* GetThread(int thread_id) {
  if (thread_id == 0) return nullptr;  // all that haven't run yet
  const MutexLock lock(thread_list.protect);
  const auto found = std::ranges::find(thread_list.threads, thread_id, &TZRThread::ThreadID);
  return found == thread_list.threads.end() ? nullptr : *found;
}

}  // namespace station
