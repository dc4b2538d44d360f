#pragma once

#include <atomic>

#include "platform/rpc/service.h"

namespace station {

// Receives calls from the front end that loaded the library.
struct TZRDLLServer : Transport {
  // Whether callers must be logged in.
  std::atomic<bool> AuthenticateClient = false;
  // The database of a disc has no users who could be.
  std::atomic<bool> WritesDisc = false;
  bool TrustsCallers() const override { return WritesDisc || !AuthenticateClient; }
};

TZRDLLServer& DLLServer();

}  // namespace station
