#include "database/connection/retry.h"

#include <chrono>
#include <thread>

#include "foundation/random.h"

namespace station {

void PauseBeforeRetry() {
  static TZRRandomGenerator random;
  std::this_thread::sleep_for(std::chrono::milliseconds(100 + random.Random(500)));
}

}  // namespace station
