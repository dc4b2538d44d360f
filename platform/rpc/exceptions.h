#pragma once

#include <exception>
#include <stdexcept>
#include <string>
#include <typeinfo>

namespace station {

// A call that could not be made, read or answered.
class EROException : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

// A message that ends too early.
class EReadError : public std::runtime_error {
 public:
  using runtime_error::runtime_error;
};

// The name under which an exception travels in a fault: that of its class, "Exception" for those of
// the standard library.
std::string ExceptionClassName(const std::exception& exception);

void RegisterExceptionClass(const std::type_info& type, void (*raise)(const std::string& message));

// Lets a fault of this class arrive at its caller as the same class; all others arrive as
// EROException.
template <class E>
void RegisterException() {
  RegisterExceptionClass(typeid(E), [](const std::string& message) { throw E(message); });
}

// Raises what a fault tells.
[[noreturn]] void RaiseFault(const std::string& class_name, const std::string& message);

}  // namespace station
