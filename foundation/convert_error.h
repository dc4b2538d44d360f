#pragma once

#include <stdexcept>

namespace station {

// A text that does not hold what it should: no number, no date, no Base64.
class EConvertError : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

}  // namespace station
