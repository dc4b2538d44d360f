#pragma once

#include <array>
#include <unordered_set>

#include "platform/lock.h"

namespace station {

// Addresses of what is out with a front end, which may hand in any number for one. Several threads
// may use it.
class HandedOut {
 public:
  void Add(const void* address);
  bool Remove(const void* address);  // false when it wasn't there
  bool Has(const void* address);

 private:
  // Several lists, so that threads rarely meet.
  struct alignas(64) Part {
    Mutex mutex;
    std::unordered_set<const void*> addresses GUARDED_BY(mutex);
  };
  Part& PartOf(const void* address);

  std::array<Part, 32> parts_;
};

}  // namespace station
