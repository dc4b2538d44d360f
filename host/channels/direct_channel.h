#pragma once

#include <stdexcept>

#include "platform/rpc/transport_channel.h"

namespace station {

// The way to the services of this process. Nothing travels: clients call an instance of the service
// itself, with their own arguments and their own message.
class TZRDirectChannel : public TransportChannel {
 public:
  bool DoMarshalling() const override { return false; }

 protected:
  void IntDispatch(std::span<const std::byte>, LocalBuffer&) override {
    throw std::logic_error("IntDispatch is not implemented in TZRDirectChannel");
  }
};

}  // namespace station
