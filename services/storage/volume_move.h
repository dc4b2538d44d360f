#pragma once

#include "platform/rpc/client.h"

namespace station {

// Moves the next objects to the volume that "Object Migration Volume ID" names, while "Object
// Migration Completed" is off. Returns whether nothing more can be done now. A move that is broken
// off leaves each object on one of both volumes, and what is left of copies is deleted later.
bool MoveObjects(const ServiceConnection& station);

}  // namespace station
