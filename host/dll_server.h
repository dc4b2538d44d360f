#pragma once

#include <atomic>

#include "platform/rpc/service.h"

namespace station {

// The way on which the calls of the front end come that loaded the library.
struct TZRDLLServer : Transport {
  // Whether these calls need the session of a user who has logged in.
  std::atomic<bool> AuthenticateClient = false;
  bool TrustsCallers() const override { return !AuthenticateClient; }
};

TZRDLLServer& DLLServer();

}  // namespace station
