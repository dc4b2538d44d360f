#pragma once

#include <cstdint>

#include "platform/lock.h"

namespace station {

// Small pseudo-random generators of their own, for spreading retries and the like; for secrets
// there is TZRCrypt::FIPSCompliantGenRandom. The seed is the UTC time of day in milliseconds, and
// the sequence follows from it.
class TZRSingleThreadRandomGenerator {
 public:
  TZRSingleThreadRandomGenerator();
  explicit TZRSingleThreadRandomGenerator(std::uint32_t seed) : seed_(seed) {}

  // From 0 to range - 1; down from 0 for a negative range; 0 for 0.
  std::int32_t Random(std::int32_t range);

 private:
  std::uint32_t seed_;
};

// For several threads.
class TZRRandomGenerator {
 public:
  std::int32_t Random(std::int32_t range) {
    const MutexLock lock(mutex_);
    return generator_.Random(range);
  }

 private:
  Mutex mutex_;
  TZRSingleThreadRandomGenerator generator_ GUARDED_BY(mutex_);
};

}  // namespace station
