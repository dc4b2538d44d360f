#pragma once

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

namespace station {

// A port for a server in another process that may come and go: as long as this lives, nobody else
// is given the port, for listening or for a connection.
class ReservedPort {
 public:
  ReservedPort() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    // Bound without listening, so that a server that also reuses addresses can listen there.
    const int on = 1;
    setsockopt(socket_, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    socklen_t size = sizeof address;
    if (bind(socket_, reinterpret_cast<const sockaddr*>(&address), size) ||
        getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size)) {
      const int error = errno;
      close(socket_);
      throw std::system_error(error, std::generic_category(), "No free port");
    }
    number_ = ntohs(address.sin_port);
  }
  ~ReservedPort() { close(socket_); }
  ReservedPort(const ReservedPort&) = delete;
  ReservedPort& operator=(const ReservedPort&) = delete;

  int Number() const { return number_; }

 private:
  const int socket_;
  int number_ = 0;
};

}  // namespace station
