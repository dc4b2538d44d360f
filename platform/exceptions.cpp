#include "platform/exceptions.h"

#include "platform/class_name.h"

namespace station {

std::string ClassName(const std::exception& exception) {
  return ClassName(typeid(exception));
}

}  // namespace station
