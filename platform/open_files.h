#pragma once

#include <vector>

namespace station {

// The descriptors of all that this process has open.
std::vector<int> OpenFiles();

}  // namespace station
