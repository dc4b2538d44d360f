#pragma once

#include <cstdint>

namespace station {

// What stands before the value of a variant in a message.
enum class VariantCode : std::int32_t {
  Empty = 0,
  Integer = 3,
  Double = 5,
  Boolean = 11,
  Text = 258,
};

}  // namespace station
