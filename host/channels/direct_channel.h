#pragma once

#include <stdexcept>

#include "platform/rpc/transport_channel.h"

namespace station {

// Calls the services of this process. Nothing is serialized: clients call an instance of the
// service directly, with their own arguments and message.
class TZRDirectChannel : public TransportChannel {
 public:
  bool DoMarshalling() const override { return false; }

 protected:
  void IntDispatch(std::span<const std::byte>, LocalBuffer&) override {
    throw std::logic_error("IntDispatch is not implemented in TZRDirectChannel");
  }
};

}  // namespace station
