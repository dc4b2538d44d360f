#include "platform/class_name.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace station {

std::string ClassName(const std::type_info& type) {
  int status = 0;
  const std::unique_ptr<char, decltype(&std::free)> readable(
      abi::__cxa_demangle(type.name(), nullptr, nullptr, &status), &std::free);
  const std::string name = status == 0 ? readable.get() : type.name();
  const auto scope = name.rfind("::");
  return scope == name.npos ? name : name.substr(scope + 2);
}

}  // namespace station
