#pragma once

#include <string>
#include <string_view>

#include "platform/exceptions.h"

namespace station {

// A call that could not be made, read or answered.
class EROException : public EStationError {
 public:
  using EStationError::EStationError;
};

// A message that ends too early.
class EReadError : public EStationError {
 public:
  using EStationError::EStationError;
};

// Lets a fault of this class arrive at its caller as the same class; all others arrive as
// EROException.
void RegisterException(const std::string& class_name, void (*raise)(const std::string& message));

template <class E>
void RegisterException() {
  RegisterException(ClassName(E("")), [](const std::string& message) { throw E(message); });
}

// Raises what a fault tells.
[[noreturn]] void RaiseFault(const std::string& class_name, const std::string& message);

// What reading a member of a record, or a parameter of a call, ends with when that fails.
[[noreturn]] void ThrowMemberFailure(std::string_view member, const std::exception& failure);
[[noreturn]] void ThrowParameterFailure(std::string_view parameter, const std::exception& failure);

}  // namespace station
