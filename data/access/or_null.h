#pragma once

#include <type_traits>

#include "platform/db_value.h"

namespace station {

// What the database keeps of a value that may be missing: null for an empty text, and for a key, a
// number or a date that isn't above 0.
template <class T>
DbValue OrNull(const T& value) {
  if constexpr (std::is_arithmetic_v<T>) {
    return value > 0 ? DbValue(value) : DbValue();
  } else {
    return value.empty() ? DbValue() : DbValue(value);
  }
}

}  // namespace station
