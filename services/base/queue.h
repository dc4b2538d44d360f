#pragma once

#include <string>

namespace station {

// Runs a database procedure for up to `max_entries` entries of its queue. Its transactions are
// short, on a connection that never waits for locks, so that the work doesn't hold up others. An
// entry that fails keeps none that comes before it.
//
// Returns whether the queue is empty. After a lasting conflict, the rest waits for the next call.
bool RunQueue(const std::string& procedure, int max_entries);

}  // namespace station
