#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <chrono>
#include <stdexcept>
#include <system_error>
#include <vector>

#include "platform/stream_socket.h"

namespace station {

// Answers callers as little as a computer that is off: its queue is full, and nobody empties it.
class FullListener {
 public:
  FullListener() {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (bind(listener_.Get(), any, size) || listen(listener_.Get(), 0)) {
      throw std::runtime_error("No port for the test's listener");
    }
    getsockname(listener_.Get(), any, &size);
    port_ = ntohs(address.sin_port);
    try {
      while (waiting_.size() < 100) {
        waiting_.push_back(
            StreamSocket::Connect("127.0.0.1", port_, false, std::chrono::milliseconds(50)));
      }
    } catch (const std::system_error& full) {
      failure_ = full.code();
    }
  }

  int Port() const { return port_; }
  // What the first caller was told who found no place.
  std::error_code Failure() const { return failure_; }

 private:
  const FileHandle listener_{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  int port_ = 0;
  std::vector<StreamSocket> waiting_;
  std::error_code failure_;
};

}  // namespace station
