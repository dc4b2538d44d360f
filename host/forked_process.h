#pragma once

namespace station {

// Whether this process was forked from one in which the station had been running. The station's
// threads are missing here and their locks stay locked, so nothing of it can be used.
bool IsForkedFromStation();

}  // namespace station
