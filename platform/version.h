#pragma once

namespace station {

// The station's version, as it stands in log files and answers to front ends.
const char* StationVersion();

}  // namespace station
