#pragma once

#include <string>

namespace station {

// Has a procedure of the database work off up to `max_entries` of its queue. Each has a transaction
// of its own, on a connection that waits for nobody, so that the work doesn't stand in others' way.
//
// Returns whether none is left. After a conflict that lasts, the rest waits for the next call.
bool RunQueue(const std::string& procedure, int max_entries);

}  // namespace station
