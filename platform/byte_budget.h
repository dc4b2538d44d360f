#pragma once

#include <cassert>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <set>

#include "platform/lock.h"

namespace station {

// Keeps what is worked on side by side within a number of bytes. Each piece of work has a share,
// which grows with what it really needs. Where there is no room, shares wait, except for the
// oldest: so there is always one that comes to its end. The budget must outlive its shares.
class ByteBudget {
 public:
  class Share {
   public:
    explicit Share(ByteBudget& budget) : budget_(budget), place_(budget.Enter()) {}
    ~Share() { budget_.Leave(place_, bytes_); }
    Share(const Share&) = delete;
    Share& operator=(const Share&) = delete;

    // Waits until there is room for so many more bytes.
    void Grow(std::size_t bytes) {
      budget_.Take(place_, bytes);
      bytes_ += bytes;
    }

   private:
    ByteBudget& budget_;
    const std::uint64_t place_;
    std::size_t bytes_ = 0;
  };

  explicit ByteBudget(std::size_t most) : most_(most) {}

 private:
  std::uint64_t Enter() {
    const MutexLock lock(mutex_);
    places_.insert(places_.end(), next_place_);
    return next_place_++;
  }

  void Take(std::uint64_t place, std::size_t bytes) {
    MutexLock lock(mutex_);
    changed_.wait(lock, [&]() REQUIRES(mutex_) {
      return taken_ + bytes <= most_ || place == *places_.begin();
    });
    taken_ += bytes;
  }

  void Leave(std::uint64_t place, std::size_t bytes) {
    {
      const MutexLock lock(mutex_);
      assert(taken_ >= bytes);
      places_.erase(place);
      taken_ -= bytes;
    }
    changed_.notify_all();
  }

  const std::size_t most_;
  Mutex mutex_;
  std::condition_variable_any changed_;
  std::size_t taken_ GUARDED_BY(mutex_) = 0;
  std::uint64_t next_place_ GUARDED_BY(mutex_) = 0;
  std::set<std::uint64_t> places_ GUARDED_BY(mutex_);
};

}  // namespace station
