#pragma once

#include <cstddef>
#include <span>
#include <string_view>

#include "platform/guid.h"
#include "platform/local_memory.h"
#include "platform/rpc/transport_channel.h"

namespace station {

struct Operation;

// What a connection brings to each of its calls: who calls, and how calls are written for a channel
// that carries bytes. One call at a time.
class Message {
 public:
  virtual ~Message() = default;

  Guid ClientID;
  bool DirectChannel = false;  // the connection reaches the services of its own process

  // The call under way; to be read only while it lasts.
  std::string_view InterfaceName;
  std::string_view MessageName;

  // What goes before a request by HTTP.
  virtual HeaderList Headers(const Operation&) const { return {}; }

  // `in` and `out` point to the values of the operation's parameters, in their order.
  virtual void WriteRequest(const Operation& operation, std::span<const void* const> in,
                            LocalBuffer& request) = 0;
  // Throws the exception that the response tells, if it does.
  virtual void ReadResponse(const Operation& operation, std::span<void* const> out,
                            std::span<const std::byte> response) = 0;
};

}  // namespace station
