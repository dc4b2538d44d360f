#include "platform/rpc/exceptions.h"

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

}  // namespace station
