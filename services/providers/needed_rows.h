#pragma once

#include "data/access/dataset_provider.h"

namespace station {

// For `before_update_record`: refuses to delete a row that others still refer to, as the service
// that has the table does.
bool KeepNeededRow(RecordUpdate& update);

}  // namespace station
