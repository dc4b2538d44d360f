#pragma once

#include <string_view>

namespace station {

// Writes to the system's log, for the computer's administrator. The station's own log has more
// detail.
void LogDBError(std::string_view message);
void LogDBWarning(std::string_view message);

}  // namespace station
