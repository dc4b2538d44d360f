#pragma once

#include <mutex>

// A mutex names what it guards, and clang checks it (tests/locks):
//
//   void Remember(int value) { const MutexLock lock(mutex_); value_ = value; Tidy(); }
//   void Tidy() REQUIRES(mutex_);
//
//   Mutex mutex_;
//   int value_ GUARDED_BY(mutex_);
//
// A condition is a std::condition_variable_any, whose predicate says what it needs, too:
//
//   changed_.wait(lock, [this]() REQUIRES(mutex_) { return value_ > 0; });

#ifdef __clang__
#define LOCK_ATTRIBUTE(attribute) __attribute__((attribute))
#else
#define LOCK_ATTRIBUTE(attribute)
#endif

#define GUARDED_BY(mutex) LOCK_ATTRIBUTE(guarded_by(mutex))
#define REQUIRES(...) LOCK_ATTRIBUTE(requires_capability(__VA_ARGS__))

namespace station {

class LOCK_ATTRIBUTE(capability("mutex")) Mutex {
 public:
  void lock() LOCK_ATTRIBUTE(acquire_capability()) { mutex_.lock(); }
  void unlock() LOCK_ATTRIBUTE(release_capability()) { mutex_.unlock(); }

 private:
  std::mutex mutex_;
};

// Holds a mutex, and may let go of it in between.
class LOCK_ATTRIBUTE(scoped_lockable) MutexLock {
 public:
  explicit MutexLock(Mutex& mutex) LOCK_ATTRIBUTE(acquire_capability(mutex)) : lock_(mutex) {}
  ~MutexLock() LOCK_ATTRIBUTE(release_capability()) {}
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

  void lock() LOCK_ATTRIBUTE(acquire_capability()) { lock_.lock(); }
  void unlock() LOCK_ATTRIBUTE(release_capability()) { lock_.unlock(); }

 private:
  std::unique_lock<Mutex> lock_;
};

}  // namespace station
