#pragma once

#include <string>

namespace station {

// A new GUID from the system's random source: 32 upper-case hexadecimal digits, or the form with
// dashes (8-4-4-4-12).
std::string CreateGUIDStr();
std::string CreateGUIDStrWithDashes();

}  // namespace station
