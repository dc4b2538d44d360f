#pragma once

#include <list>
#include <mutex>
#include <string>
#include <thread>

#include "platform/byte_budget.h"
#include "platform/rpc/service.h"
#include "platform/stream_socket.h"

namespace station {

// The way of a call that came by TCP.
struct TCPTransport : Transport {
  std::string ClientAddress;
};

// Answers service messages that come by TCP, each connection on a thread of its own. Callers need a
// session: of a long request from somebody else only the beginning is kept. Long requests wait for
// each other where they would take too much memory together.
class TZRIndyTCPServer {
 public:
  struct Options {
    int Port = 8090;         // 0: any free one
    bool KeepAlive = false;  // serves more than one message a connection
    bool DisableNagle = false;
  };

  // Throws std::system_error when the port is taken.
  explicit TZRIndyTCPServer(const Options& options);
  // Ends all connections.
  ~TZRIndyTCPServer();

  int Port() const { return listener_.Port(); }

 private:
  struct Connection {
    StreamSocket socket;
    bool ended = false;
    std::jthread thread;  // last: it uses the others
  };

  void Listen();
  void Accept(StreamSocket socket);
  void Serve(Connection& connection);
  void Answer(StreamSocket& socket);

  const Options options_;
  SocketListener listener_;
  ByteBudget long_requests_;
  std::mutex mutex_;
  std::list<Connection> connections_;
  std::thread listening_;
};

// Whether the client has gone that the calling thread serves. False on threads that serve none.
bool IsServedClientGone();

}  // namespace station
