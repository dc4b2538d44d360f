#pragma once

#include <string>

namespace station {

// For the calls of OpenSSL: throws std::runtime_error with the step, as support knows it, and the
// reason that the library gives.
void RequireCrypt(bool success, const std::string& step);

}  // namespace station
