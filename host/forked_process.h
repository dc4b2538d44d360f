#pragma once

namespace station {

// Whether this process was forked off one in which the station had been up. It has none of its
// threads, and what they had locked stays locked, so nothing of the station can be used.
bool IsForkedFromStation();

}  // namespace station
