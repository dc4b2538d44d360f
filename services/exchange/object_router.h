#pragma once

#include "platform/rpc/client.h"

namespace station {

// Sends on what has arrived, by the rules of the practice. Returns whether nothing more can be done
// now.
bool RouteObjects(const ServiceConnection& station);

}  // namespace station
