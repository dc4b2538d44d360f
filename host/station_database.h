#pragma once

#include "platform/firebird.h"

namespace station {

struct StationOptions;

FirebirdLogin DatabaseOf(const StationOptions& station);

// That of the running station, for upkeep that needs a connection of its own.
const FirebirdLogin& StationDatabase();

}  // namespace station
