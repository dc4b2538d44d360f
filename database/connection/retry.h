#pragma once

#include <algorithm>
#include <concepts>
#include <initializer_list>

#include "platform/firebird.h"

namespace station {

// Waits a little, each caller for another time, so that those who were in each other's way are not
// so again.
void PauseBeforeRetry();

// Does the work again when another transaction was in its way, and returns what it returns. The
// last attempt throws what it throws, and so does any other failure but those of the codes that may
// `pass` as well.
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
