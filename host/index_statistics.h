#pragma once

namespace station {

// The database chooses the way to its rows by what it knew of its indexes when they were last
// measured. A station begins empty, and its first images would leave it reading whole tables. So
// indexes are measured whenever the number of studies has doubled.

// Measures all indexes: a second with 300,000 studies. Connections that are open now are opened
// anew for their next callers, since what they have prepared goes the old ways.
void UpdateIndexStatistics();

bool IndexStatisticsAreOutdated();

}  // namespace station
