#pragma once

#include <string>

#include "host/server_connection.h"

namespace station {

// To another station that has the same key as this one.
TZRServerConnectionImpl ConnectToPeer(const std::string& url);

}  // namespace station
