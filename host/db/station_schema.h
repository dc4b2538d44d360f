#pragma once

#include <string>
#include <vector>

#include "host/db/schema.h"

namespace station {

// All statements of database/ in the order in which an empty database takes them.
std::vector<SchemaStatement> StationSchema();

// Names this schema; databases carry it as their comment.
std::string SchemaVersion();

}  // namespace station
