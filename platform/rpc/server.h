#pragma once

#include <chrono>
#include <cstddef>
#include <span>

#include "platform/local_memory.h"
#include "platform/rpc/service.h"

namespace station {

// Implemented by services that check the sessions of their callers. For unknown callers only small
// parameters are unpacked.
struct CallerCheck {
  virtual ~CallerCheck() = default;
  // Whether the call under way has a valid session, or needs none.
  virtual bool IsCallerKnown() const = 0;
};

// Runs the operation that a binary message asks for and appends the answer, which is a fault when
// anything goes wrong; the result is false then. Any number of threads may call it at once.
bool DispatchMessage(Transport& transport, std::span<const std::byte> request,
                     LocalBuffer& response);
// The same, without keeping the request while the operation runs.
bool DispatchMessage(Transport& transport, LocalBuffer request, LocalBuffer& response);

// From the second on, every request is refused as if there were no services, until the first lets
// them in again. It waits for those that are being answered, and returns whether all have ended.
void AdmitRequests();
bool EndRequests(std::chrono::seconds limit);

// A login, or a line for a log, takes less.
inline constexpr std::size_t kMostFromStrangers = 1 << 20;

// Whether a request that is longer than that may go on, by its first bytes.
// Otherwise appends the fault that answers it. To be called for requests from outside before the
// rest is read.
bool MayGoOn(Transport& transport, std::span<const std::byte> beginning, LocalBuffer& response);

}  // namespace station
