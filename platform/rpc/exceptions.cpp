#include "platform/rpc/exceptions.h"

#include <fmt/format.h>

#include <map>

namespace station {
namespace {

using Raise = void (*)(const std::string& message);

std::map<std::string, Raise>& Registry() {
  static std::map<std::string, Raise> known;
  return known;
}

}  // namespace

void RegisterException(const std::string& class_name, Raise raise) {
  Registry()[class_name] = raise;
}

void RaiseFault(const std::string& class_name, const std::string& message) {
  if (const auto known = Registry().find(class_name); known != Registry().end()) {
    known->second(message);
  }
  throw EROException(message);
}

void ThrowMemberFailure(std::string_view member, const std::exception& failure) {
  throw EROException(
      fmt::format("Exception \"{}\" with message \"{}\" happens during reading field \"{}\".",
                  ClassName(failure), failure.what(), member));
}

void ThrowParameterFailure(std::string_view parameter, const std::exception& failure) {
  throw EROException(fmt::format("Error reading parameter {}: {}", parameter, failure.what()));
}

}  // namespace station
