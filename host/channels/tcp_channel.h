#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <stop_token>
#include <string>

#include "host/channels/adaptive_transfer.h"
#include "platform/rpc/transport_channel.h"
#include "platform/stream_socket.h"

namespace station {

// Calls a server by TCP, with a new connection for each call unless it is kept alive. A call that
// is under way when the station stops ends, as its server may hang.
class TZRIndyTCPChannel : public TransportChannel {
 public:
  TZRIndyTCPChannel(std::string host, int port) : host_(std::move(host)), port_(port) {}

  bool KeepAlive = false;
  bool DisableNagle = false;  // sends small messages at once
  TZRNetworkTransferPriority Priority = TZRNetworkTransferPriority::ZRTransferPriorityForeground;

  // How often a waiting call checks whether to continue, and whether it also ends when the client
  // served by the calling thread has disconnected.
  std::chrono::milliseconds Timeout{500};
  bool TerminateIfClientAborts = false;

  // A call is tried again when it can't have reached the server. Before that, the server may be
  // started.
  int MaxAutoRetries = 5;
  std::function<void(bool first_launch)> OnServerStart;

  // Throws when the server can't be reached.
  void TestConnection();
  void Disconnect() { socket_ = {}; }
  // Ends the waiting call. May be called from any thread.
  void Terminate() { terminated_ = true; }

 protected:
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override;

 private:
  // Sets `sent` as soon as the server may have the whole request.
  void Exchange(std::span<const std::byte> request, LocalBuffer& response, bool& sent);
  void CheckTermination() const;

  const std::string host_;
  const int port_;
  StreamSocket socket_;
  std::atomic<bool> terminated_ = false;
  std::stop_token stop_;
};

}  // namespace station
