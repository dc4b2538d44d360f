#pragma once

namespace station {

// A caller who waits for what the calling thread does, for as long as this object lives. Once the
// caller has left, the database cancels the thread's long queries, unless these run beside changes.
class WaitingCaller {
 public:
  WaitingCaller();
  virtual ~WaitingCaller();
  WaitingCaller(const WaitingCaller&) = delete;
  WaitingCaller& operator=(const WaitingCaller&) = delete;

  // Any thread may ask.
  virtual bool HasLeft() const = 0;

  // Null where nobody is known to wait.
  static const WaitingCaller* OfThisThread();
};

}  // namespace station
