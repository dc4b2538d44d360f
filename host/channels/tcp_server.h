#pragma once

#include <atomic>
#include <chrono>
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
    // own work needs some. Of callers who take long to say what they want, the slowest has to leave
    // for them.
    std::size_t MostConnections = 500;
    // How long a caller may take to say who calls. Strangers may take as long for the rest.
    std::chrono::milliseconds LongestBeginning = std::chrono::minutes(1);
    // How long a caller may take for each megabyte of an answer, or a known one of a request.
    // Images that a station sends side by side over a slow line take minutes.
    std::chrono::milliseconds LongestMegabyte = std::chrono::minutes(10);
  };

  // Throws std::system_error when the port is taken.
  explicit TZRIndyTCPServer(const Options& options);
  // Ends all connections, those of calls under way once they have their answer. Callers who wait
  // for longer than half a minute get none.
  ~TZRIndyTCPServer();

  int Port() const { return listener_.Port(); }

 private:
  using Clock = std::chrono::steady_clock;

  // How far a connection is with its present request.
  enum class Stage { Beginning, Sending, Served };
  struct Connection {
    StreamSocket socket;
    Stage stage = Stage::Beginning;
    Clock::time_point begun = Clock::now();  // the present request
    bool ended = false;
    std::jthread thread;  // last: it uses the others
  };
  class Caller;

  void Listen(const std::stop_token& stop);
  bool HasRoom(const std::stop_token& stop);
  void EndSlowest() REQUIRES(mutex_);
  void Accept(StreamSocket socket);
  void Serve(Connection& connection);
  bool Enter(Stage stage, Connection& connection);
  void Answer(Connection& connection);
  bool WaitForCalls(MutexLock& lock, std::chrono::seconds limit) REQUIRES(mutex_);

  const Options options_;
  SocketListener listener_;
  ByteBudget long_requests_;
  std::atomic<bool> ends_searches_ = false;
  Mutex mutex_;
  std::condition_variable_any one_ended_;
  bool ending_ GUARDED_BY(mutex_) = false;
  std::list<Connection> connections_ GUARDED_BY(mutex_);
  std::jthread listening_;
};

// Whether the client served by the calling thread has disconnected, or waits in vain for something
// long from a server that ends. False on other threads.
bool IsServedClientGone();

}  // namespace station
