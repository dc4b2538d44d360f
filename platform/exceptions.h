#pragma once

#include <exception>
#include <stdexcept>
#include <string>

#include "platform/exported.h"

namespace station {

// What every exception of ours is, so that a front end catches one type.
class EStationError : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

// Ends a piece of work early and on purpose: nothing has failed, and nobody is told.
class EAbort : public EStationError {
 public:
  using EStationError::EStationError;
};

// Name of the exception's class for the log, without the namespace.
VEXDRA_EXPORTED std::string ClassName(const std::exception& exception);

}  // namespace station
