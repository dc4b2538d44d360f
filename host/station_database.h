#pragma once

#include "platform/firebird.h"

namespace station {

// For upkeep that needs a connection of its own.
const FirebirdLogin& StationDatabase();

}  // namespace station
