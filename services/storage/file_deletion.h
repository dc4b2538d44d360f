#pragma once

#include "platform/rpc/client.h"

namespace station {

// Deletes files that the station no longer needs. One that can't be deleted waits longer after each
// failure. Returns whether none is due.
bool DeleteQueuedFiles(const ServiceConnection& station);

}  // namespace station
