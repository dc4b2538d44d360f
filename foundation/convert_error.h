#pragma once

#include "platform/exceptions.h"

namespace station {

// A text that does not hold what it should: no number, no date, no Base64.
class EConvertError : public EStationError {
 public:
  using EStationError::EStationError;
};

}  // namespace station
