#pragma once

#include <concepts>
#include <exception>
#include <initializer_list>

#include "platform/firebird.h"

namespace station {

// Whether another transaction was in the way.
bool IsConflict(const std::exception& failure);
// Whether another row has the key already that only one may have.
bool IsKeyTaken(const std::exception& failure);

// Whether the same change may succeed a moment later, since another transaction was in its way or
// the failure has one of the codes in `pass`. A doubled key may: somebody else has added the row
// meanwhile, or waits for one that this transaction adds, which the database reports alike.
bool MayPass(const FirebirdError& failure, std::initializer_list<int> pass = {});

// Waits for a short random time, so that callers that were in each other's way don't meet again.
void PauseBeforeRetry();

// Repeats the work when what made it fail may pass, and returns its result. Other failures, and
// that of the last attempt, are passed on. So is a key that is taken a second time: then it is not
// by somebody who was in the way.
//
//   Retry(5, [&] { ChangeScope([&] { … }); });
template <std::invocable Work>
auto Retry(int attempts, Work&& work, std::initializer_list<int> pass = {}) {
  for (std::size_t taken_key = 0;; --attempts) {
    try {
      return work();
    } catch (const FirebirdError& failure) {
      if (attempts <= 1 || !MayPass(failure, pass)) throw;
      if (failure.TakenKey() != 0 && failure.TakenKey() == taken_key) throw;
      taken_key = failure.TakenKey();
    }
    PauseBeforeRetry();
  }
}

}  // namespace station
