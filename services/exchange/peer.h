#pragma once

#include <exception>
#include <string>

#include "host/server_connection.h"
#include "platform/rpc/exceptions.h"

namespace station {

// An object's study was corrected while the object was made ready for another station, which has to
// hear of that first.
struct EStudyCorrected : EROException {
  using EROException::EROException;
};

// Connects to another station, which must have the same key as this one.
TZRServerConnectionImpl ConnectToPeer(const std::string& url);

// Says why a call to another station failed, for the log: that station's own words may name the
// key.
std::string PeerFailure(const std::exception& failure);

// Lets calls over this connection give way to other traffic on the same line.
void YieldToOthers(const ServiceConnection& peer);

}  // namespace station
