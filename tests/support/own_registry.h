#pragma once

#include <cstdlib>

#include "tests/support/temp_folder.h"

namespace station {

// Keeps the settings of this process, and of the programs that it starts, apart from the user's. A
// process reads its registry once, so all its tests have the same one.
inline void UseOwnRegistry() {
  static const TempFolder registry;
  setenv("STATION_REGISTRY", registry.Path().c_str(), 1);
}

}  // namespace station
