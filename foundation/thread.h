#pragma once

#include <chrono>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

namespace station {

enum TZRTerminateState {
  tsTimeout,    // did not end in time, and was given up
  tsAbandoned,  // was given up before, and still runs
  tsFinished
};

enum class ThreadPriority { Normal, Lower, Lowest };

// A thread that the log can follow. It runs its body once; an exception that leaves the body is
// logged and ends the thread, not the process. The body returns soon after its token asks it to:
// long work looks at the token, and a wait on std::condition_variable_any takes it.
class TZRThread {
 public:
  using Body = std::function<void(std::stop_token)>;

  // The name stands in the log: that of the class or of the work.
  TZRThread(std::string name, Body body, ThreadPriority priority = ThreadPriority::Normal);

  // Asks the thread to end and waits for as long as that takes. One that Shutdown gave up goes on
  // alone; what it still touches must belong to its body.
  ~TZRThread();

  // Starts the body. Only the first call does something.
  void Start();

  // Asks the thread to end and waits for that.
  TZRTerminateState Shutdown(std::chrono::milliseconds timeout = std::chrono::seconds(10));

  // Only asks.
  void TerminateAndSignal();
  bool IsTerminated() const;  // has been asked
  bool IsThreadRunning() const;

  const std::string& Name() const;

  // The system's number of the thread, which its log lines bear; 0 until it runs.
  int ThreadID() const;

  // Whether the last exception handled on the thread was a failure.
  bool ExceptionFlag() const;

 protected:
  std::stop_token StopToken() const;

 private:
  struct State;  // shared with the running body, which may outlast this object
  static void Execute(State& thread);

  std::shared_ptr<State> state_;
  std::once_flag started_;
  std::thread thread_;
};

// What becomes of an exception that ended the work of a thread: it is counted and logged, and a
// failure, which EAbort is not, also goes to the system log.
void HandleException(const std::exception& exception);

// The system log of the database, once there is one.
using SystemLog = std::function<void(std::string_view message)>;
void SetSystemLog(SystemLog log);

// The thread that bears the number in the log; null when there is none. Its owner may end it at
// any moment.
TZRThread* GetThread(int thread_id);

}  // namespace station
