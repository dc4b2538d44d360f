#pragma once

#include <atomic>

#include "platform/rpc/service.h"

namespace station {

// Receives calls from the front end that loaded the library.
struct TZRDLLServer : Transport {
  // Whether callers must be logged in.
  std::atomic<bool> AuthenticateClient = false;
  bool TrustsCallers() const override { return !AuthenticateClient; }
};

TZRDLLServer& DLLServer();

}  // namespace station
