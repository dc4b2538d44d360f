#pragma once

#include <cstddef>
#include <span>

#include "platform/local_memory.h"
#include "platform/rpc/service.h"

namespace station {

// Implemented by services that make sure of their callers. For all others, who may be anybody,
// only small parameters are unpacked.
struct CallerCheck {
  virtual ~CallerCheck() = default;
  // Whether the call under way has a valid session, or needs none.
  virtual bool IsCallerKnown() const = 0;
};

// Runs the operation that a binary message asks for and appends the answer, which is a fault when
// anything goes wrong; the result is false then. Any number of threads may call it at once.
bool DispatchMessage(Transport& transport, std::span<const std::byte> request,
                     LocalBuffer& response);

}  // namespace station
