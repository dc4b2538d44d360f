#pragma once

#include <exception>
#include <stdexcept>
#include <string>

namespace station {

// Ends a piece of work early and on purpose: nothing has failed, and nobody is told.
class EAbort : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

// Name of the exception's class for the log, without the namespace.
std::string ClassName(const std::exception& exception);

}  // namespace station
