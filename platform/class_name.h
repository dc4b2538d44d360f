#pragma once

#include <string>
#include <typeinfo>

namespace station {

// Name of a class for the log, without its namespace.
std::string ClassName(const std::type_info& type);

}  // namespace station
