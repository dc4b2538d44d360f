#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>

#include "platform/lock.h"

namespace station {

// A value that was read from a store, good as long as the store has the version
// it had then. Versions begin at 1. Any thread may recall; one at a time remembers.
template <class T>
class RememberedValue {
 public:
  // Returns whether `value` was filled.
  bool Recall(std::uint64_t version, T& value) const {
    const MutexLock lock(mutex_);
    if (version_ != version) return false;
    value = value_;
    return true;
  }

  void Remember(std::uint64_t version, const T& value) {
    const MutexLock lock(mutex_);
    value_ = value;
    version_ = version;
  }

 private:
  mutable Mutex mutex_;
  T value_ GUARDED_BY(mutex_){};
  std::uint64_t version_ GUARDED_BY(mutex_) = 0;
};

// Numbers need no lock: a reader gets the old value or the new one, never a mixture.
template <class T>
requires(std::is_trivially_copyable_v<T> &&
         sizeof(T) <= sizeof(std::uint64_t)) class RememberedValue<T> {
 public:
  bool Recall(std::uint64_t version, T& value) const {
    if (version_.load(std::memory_order_acquire) != version) return false;
    value = value_.load(std::memory_order_relaxed);
    return true;
  }

  void Remember(std::uint64_t version, const T& value) {
    value_.store(value, std::memory_order_relaxed);
    version_.store(version, std::memory_order_release);
  }

 private:
  std::atomic<T> value_{};
  std::atomic<std::uint64_t> version_{0};
};

}  // namespace station
