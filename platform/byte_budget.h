#pragma once

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <utility>

#include "platform/lock.h"

namespace station {

// Keeps what is worked on side by side within a number of bytes. Whoever comes first is served
// first, and what takes more than all of it is worked on alone. It must outlive its shares.
class ByteBudget {
 public:
  class Share {
   public:
    Share() = default;
    Share(Share&& other) noexcept
        : budget_(std::exchange(other.budget_, nullptr)), bytes_(other.bytes_) {}
    Share& operator=(Share&& other) noexcept {
      std::swap(budget_, other.budget_);
      std::swap(bytes_, other.bytes_);
      return *this;
    }
    ~Share() {
      if (budget_) budget_->GiveBack(bytes_);
    }

   private:
    friend ByteBudget;
    Share(ByteBudget* budget, std::size_t bytes) : budget_(budget), bytes_(bytes) {}
    ByteBudget* budget_ = nullptr;
    std::size_t bytes_ = 0;
  };

  explicit ByteBudget(std::size_t most) : most_(most) {}

  // Waits until so much is free.
  Share Take(std::size_t bytes) {
    MutexLock lock(mutex_);
    const std::uint64_t place = next_place_++;
    changed_.wait(lock, [&]() REQUIRES(mutex_) {
      return place == served_ && (taken_ == 0 || taken_ + bytes <= most_);
    });
    ++served_;
    taken_ += bytes;
    changed_.notify_all();
    return {this, bytes};
  }

 private:
  void GiveBack(std::size_t bytes) {
    {
      const MutexLock lock(mutex_);
      taken_ -= bytes;
    }
    changed_.notify_all();
  }

  const std::size_t most_;
  Mutex mutex_;
  std::condition_variable_any changed_;
  std::size_t taken_ GUARDED_BY(mutex_) = 0;
  std::uint64_t next_place_ GUARDED_BY(mutex_) = 0;
  std::uint64_t served_ GUARDED_BY(mutex_) = 0;
};

}  // namespace station
