#include "platform/rpc/exceptions.h"

#include <cxxabi.h>

#include <cstdlib>
#include <map>
#include <memory>

namespace station {
namespace {

using Raise = void (*)(const std::string& message);

std::map<std::string, Raise, std::less<>>& Registry() {
  static std::map<std::string, Raise, std::less<>> known;
  return known;
}

// Without namespaces.
std::string ClassName(const std::type_info& type) {
  const std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), &std::free);
  const std::string full = name ? name.get() : type.name();
  if (full.starts_with("std::")) return "Exception";
  return full.substr(full.rfind(':') + 1);
}

}  // namespace

std::string ExceptionClassName(const std::exception& exception) {
  return ClassName(typeid(exception));
}

void RegisterExceptionClass(const std::type_info& type, Raise raise) {
  Registry()[ClassName(type)] = raise;
}

void RaiseFault(const std::string& class_name, const std::string& message) {
  if (const auto known = Registry().find(class_name); known != Registry().end()) {
    known->second(message);
  }
  throw EROException(message);
}

}  // namespace station
