#pragma once

#include <string_view>

namespace station {

// Entries in the system's log, for whoever looks after the computer. The station's own log tells
// more.
void LogDBError(std::string_view message);
void LogDBWarning(std::string_view message);

}  // namespace station
