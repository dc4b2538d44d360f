#pragma once

#include <string>

#include "platform/firebird.h"

namespace station {

// Has the database measure the indexes by which it plans its queries. Others wait for as long as
// that takes when they want to change the same table. False when somebody was changing some tables
// all the time, whose indexes stay as they were measured before. `unmeasured` is a table that is
// left out.
bool MeasureIndexes(FirebirdAttachment& database, const std::string& unmeasured = {});

}  // namespace station
