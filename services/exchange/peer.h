#pragma once

#include <string>

#include "host/server_connection.h"

namespace station {

// Connects to another station, which must have the same key as this one.
TZRServerConnectionImpl ConnectToPeer(const std::string& url);

// Lets calls over this connection give way to other traffic on the same line.
void YieldToOthers(const ServiceConnection& peer);

}  // namespace station
