#pragma once

#include <functional>
#include <string>

#include "platform/rpc/transport_channel.h"

namespace station {

// Calls a server in another process of the same user on this computer, which listens under its
// identifier, a GUID in braces.
class TZRWinMessageChannel : public TransportChannel {
 public:
  explicit TZRWinMessageChannel(std::string server_id) : server_id_(std::move(server_id)) {}

  // Called to start the server when nothing is listening.
  std::function<void(bool first_launch)> OnServerStart;

  // Throws EROException when nothing is listening.
  void TestConnection() const;

 protected:
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override;

 private:
  const std::string server_id_;
};

}  // namespace station
