#pragma once

#include "data/access/dataset_provider.h"

namespace station {

// Throws an EStationError if others refer to the row, as the service that has the table knows.
void CheckUnused(DbClient& db, const std::string& table, int key);

// For `before_update_record`: refuses to delete a row that others still refer to, or to give it
// another key.
bool KeepNeededRow(RecordUpdate& update);

}  // namespace station
