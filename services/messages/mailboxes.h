#pragma once

#include "contract/message_service.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"

namespace station {

// Shared in-boxes, whose members all see what comes to them.

TMailboxInfoList ReadMailboxSummaries(DbClient& db, const Sql& condition = {"1 = 1"});
// With their members and Direct addresses.
TMailboxInfoList ReadMailboxes(DbClient& db, const Sql& condition = {"1 = 1"});

TDBPostResultInfo SaveMailboxes(DbClient& db, const TMailboxInfoList& mailboxes,
                                const IntArray& deletions, TMailboxInfoList& saved,
                                TMailboxInfoList& refused, IntArray& sent_keys);

}  // namespace station
