#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <string>

#include "host/channels/adaptive_transfer.h"
#include "platform/rpc/transport_channel.h"
#include "platform/stream_socket.h"

namespace station {

// The way to a server by TCP, a connection for each call unless it is kept.
class TZRIndyTCPChannel : public TransportChannel {
 public:
  TZRIndyTCPChannel(std::string host, int port) : host_(std::move(host)), port_(port) {}

  bool KeepAlive = false;
  bool DisableNagle = false;  // sends small messages at once
  TZRNetworkTransferPriority Priority = TZRNetworkTransferPriority::ZRTransferPriorityForeground;

  // How often a call that waits for its answer looks whether to go on, and whether it also ends
  // when the client has gone that the calling thread serves.
  std::chrono::milliseconds Timeout{500};
  bool TerminateIfClientAborts = false;

  // A call is tried again when it can't have reached the server. Before that, the server may be
  // started.
  int MaxAutoRetries = 5;
  std::function<void(bool first_launch)> OnServerStart;

  // Throws when the server can't be reached.
  void TestConnection();
  void Disconnect() { socket_ = {}; }
  // From any thread: ends the call that waits.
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
};

}  // namespace station
