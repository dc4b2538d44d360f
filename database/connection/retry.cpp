/*
 * Sorts database failures by whether repeating the work can help, and makes the pause between two
 * attempts. The Retry template asks MayPass in its handler and calls PauseBeforeRetry before it
 * goes round again.
 */
#include "database/connection/retry.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "foundation/random.h"

namespace station {

bool IsConflict(const std::exception& failure) {
  // A failure of another type gives a null pointer here and so counts as no conflict.
  const auto* refusal = dynamic_cast<const FirebirdError*>(&failure);
  return refusal && refusal->IsConflict();
}

bool IsKeyTaken(const std::exception& failure) {
  const auto* refusal = dynamic_cast<const FirebirdError*>(&failure);
  return refusal && refusal->TakenKey() != 0;
}

bool MayPass(const FirebirdError& failure, std::initializer_list<int> pass) {
  return failure.IsConflict() || IsKeyTaken(failure) ||
         std::ranges::any_of(pass, [&](int code) { return failure.Has(code); });
}

void PauseBeforeRetry() {
  static TZRRandomGenerator random;
  std::this_thread::sleep_for(std::chrono::milliseconds(100 + random.Random(500)));
}

}  // namespace station
