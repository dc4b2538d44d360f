#pragma once

#include <algorithm>
#include <concepts>
#include <initializer_list>

#include "platform/firebird.h"

namespace station {

// Waits for a short random time, so that callers who were in each other's way don't collide again.
void PauseBeforeRetry();

// Repeats the work when another transaction was in its way, or when the failure has one of the
// codes in `pass`, and returns its result. Other failures, and that of the last attempt, are passed
// on.
//
//   Retry(5, [&] { ChangeScope([&] { … }); });
template <std::invocable Work>
auto Retry(int attempts, Work&& work, std::initializer_list<int> pass = {}) {
  for (;; --attempts) {
    try {
      return work();
    } catch (const FirebirdError& error) {
      const bool may_pass = error.IsConflict() ||
                            std::ranges::any_of(pass, [&](int code) { return error.Has(code); });
      if (attempts <= 1 || !may_pass) throw;
    }
    PauseBeforeRetry();
  }
}

}  // namespace station
