#pragma once

#include "platform/firebird.h"

namespace station {

// Gives the database the schema of this program, whether it is empty or has that of an earlier
// version. Rows stay. Of those that a station begins with, what users removed stays removed, and a
// list that they have filled before it had any gets none. Repeating it after a failure goes on
// where it ended.
void ApplySchema(FirebirdAttachment& attachment);

// Whether the database has had ApplySchema with this very schema.
bool HasCurrentSchema(FirebirdAttachment& attachment);

}  // namespace station
