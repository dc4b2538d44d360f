#pragma once

#include <atomic>

#include "platform/rpc/service.h"

namespace station {

// Receives calls from the front end that loaded the library.
struct TZRDLLServer : Transport {
  // Whether callers must be logged in.
  std::atomic<bool> AuthenticateClient = false;
  // Nobody can log in to the database of a disc, which has no users.
  std::atomic<bool> WritesDisc = false;
  bool TrustsCallers() const override { return WritesDisc || !AuthenticateClient; }
};

TZRDLLServer& DLLServer();

}  // namespace station
