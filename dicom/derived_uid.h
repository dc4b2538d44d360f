#pragma once

#include <string>
#include <vector>

namespace station {

// A UID that is always the same for the same texts, so that what is made anew from them gets it
// again.
std::string DerivedUID(const std::vector<std::string>& texts);

}  // namespace station
