#pragma once

#include "host/station_database.h"

namespace station {

// The database plans its queries by the index statistics it last collected. A station starts out
// empty, and with those statistics it would scan whole tables once images arrive. So they are
// collected again whenever the number of studies has doubled.

// Collects the statistics of all indexes, which takes a second with 300,000 studies. Open
// connections are reopened before their next use, since their prepared statements keep old plans.
void UpdateIndexStatistics(const FirebirdLogin& database = StationDatabase());

bool IndexStatisticsAreOutdated();

}  // namespace station
