#pragma once

#include <functional>
#include <string>

namespace station {

// Does the work of a task that only one of the stations which share a database may do at a time:
// `task` is a row of STATIONTURN. Returns what the work does, or true while another station is at
// it.
bool InTurn(const std::string& task, const std::function<bool()>& work);

}  // namespace station
