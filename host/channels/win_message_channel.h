#pragma once

#include <functional>
#include <string>

#include "platform/rpc/transport_channel.h"

namespace station {

// The way to a server in another process of the same user on this computer, which listens under its
// identifier, a GUID in braces.
class TZRWinMessageChannel : public TransportChannel {
 public:
  explicit TZRWinMessageChannel(std::string server_id) : server_id_(std::move(server_id)) {}

  // Called when nobody listens, to start the server.
  std::function<void(bool first_launch)> OnServerStart;

  // Throws EROException when nobody listens.
  void TestConnection() const;

 protected:
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override;

 private:
  const std::string server_id_;
};

}  // namespace station
