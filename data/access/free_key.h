#pragma once

#include <concepts>
#include <cstddef>

#include "platform/firebird.h"

namespace station {

// Inserts a row for which the database draws the key. Others that came with keys of their own may
// have the next ones. What is taken twice is no such key.
template <std::invocable Insert>
auto InsertWithFreeKey(Insert&& insert) {
  for (std::size_t taken_key = 0;;) {
    try {
      return insert();
    } catch (const FirebirdError& refusal) {
      if (refusal.TakenKey() == 0 || refusal.TakenKey() == taken_key) throw;
      taken_key = refusal.TakenKey();
    }
  }
}

}  // namespace station
