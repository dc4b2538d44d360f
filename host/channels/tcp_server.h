#pragma once

#include <condition_variable>
#include <cstddef>
#include <list>
#include <stop_token>
#include <string>
#include <thread>

#include "platform/byte_budget.h"
#include "platform/lock.h"
#include "platform/rpc/service.h"
#include "platform/stream_socket.h"

namespace station {

// The transport of a call that arrived by TCP.
struct TCPTransport : Transport {
  std::string ClientAddress;
};

// Answers service messages that arrive by TCP, each connection on its own thread. Callers need a
// session: of a long request from anyone else, only the beginning is kept. Long requests that would
// take too much memory together wait for each other.
class TZRIndyTCPServer {
 public:
  struct Options {
    int Port = 8090;         // 0: any free one
    bool KeepAlive = false;  // serves more than one message a connection
    bool DisableNagle = false;
    // Others wait until one ends: programs have 1,024 file handles by default, and the station's
    // own work needs some.
    std::size_t MostConnections = 500;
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

  void Listen(const std::stop_token& stop);
  bool HasRoom(const std::stop_token& stop);
  void Accept(StreamSocket socket);
  void Serve(Connection& connection);
  void Answer(StreamSocket& socket);

  const Options options_;
  SocketListener listener_;
  ByteBudget long_requests_;
  Mutex mutex_;
  std::condition_variable_any one_ended_;
  std::list<Connection> connections_ GUARDED_BY(mutex_);
  std::jthread listening_;
};

// Whether the client served by the calling thread has disconnected. False on other threads.
bool IsServedClientGone();

}  // namespace station
