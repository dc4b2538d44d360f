#pragma once

#include <chrono>
#include <thread>

namespace station {

// Waits until others have done something, and returns whether they have. On a busy machine a thread
// may stand still for seconds, so the limit is far off.
template <class Condition>
bool Eventually(Condition condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  while (!condition()) {
    if (std::chrono::steady_clock::now() > end) return condition();
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
  return true;
}

}  // namespace station
