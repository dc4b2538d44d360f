#include "platform/stream_socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <limits>
#include <memory>
#include <system_error>

#include "platform/transfer_pace.h"

namespace station {
namespace {

// A size that the other side only claims must not cost memory that its bytes do not fill.
constexpr std::size_t kPiece = 1 << 20;

[[noreturn]] void ThrowError(const std::string& what, int error = errno) {
  throw std::system_error(error, std::generic_category(), what);
}

// Repeats a call that a signal interrupted.
template <typename Call>
auto Uninterrupted(Call&& call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

void SetOption(const FileHandle& socket, int level, int option, int value) {
  setsockopt(socket.Get(), level, option, &value, sizeof value);
}

FileHandle MakeSocket(int family) {
  FileHandle socket(::socket(family, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!socket) ThrowError("socket");
  return socket;
}

// A computer that has lost its power or its network ends no connection. Asked now and then whether
// it is there, it is missed after a minute; else its answer would be waited for without end.
// Connections that a listener accepts take this over.
FileHandle MakeTCPSocket(int family) {
  FileHandle socket = MakeSocket(family);
  SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, 30);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, 10);
  SetOption(socket, IPPROTO_TCP, TCP_KEEPCNT, 3);
  return socket;
}

// While bytes for such a computer are under way, the system doesn't ask, but sends them again for a
// quarter of an hour. A computer that is only too busy to read them still gives signs of life.
void CheckIsThere(const FileHandle& socket) {
  constexpr int kMostAttempts = 8;  // within a minute, as the pauses between them double
  tcp_info state{};
  socklen_t size = sizeof state;
  if (getsockopt(socket.Get(), IPPROTO_TCP, TCP_INFO, &state, &size) != 0) return;  // local
  if (std::max(state.tcpi_retransmits, state.tcpi_probes) >= kMostAttempts) {
    ThrowError("The other side has gone", ETIMEDOUT);
  }
}

void SetNoDelay(const FileHandle& socket) {
  SetOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
}

// Gives the error, or 0.
int ConnectWithin(std::chrono::milliseconds limit, const FileHandle& socket,
                  const addrinfo& target) {
  const int flags = fcntl(socket.Get(), F_GETFL);
  fcntl(socket.Get(), F_SETFL, flags | O_NONBLOCK);
  int error = connect(socket.Get(), target.ai_addr, target.ai_addrlen) == 0 ? 0 : errno;
  if (error == EINPROGRESS) {
    pollfd connecting{socket.Get(), POLLOUT, 0};
    const int ready =
        Uninterrupted([&] { return poll(&connecting, 1, static_cast<int>(limit.count())); });
    socklen_t size = sizeof error;
    getsockopt(socket.Get(), SOL_SOCKET, SO_ERROR, &error, &size);
    if (ready == 0) error = ETIMEDOUT;
  }
  fcntl(socket.Get(), F_SETFL, flags);
  return error;
}

// Names live apart from the file system and go with their socket.
template <typename Call>
int WithLocalAddress(std::string_view name, Call&& call) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string path = "tolvane-station/" + std::to_string(getuid()) + "/" + std::string(name);
  if (path.size() >= sizeof address.sun_path) ThrowError(path, ENAMETOOLONG);
  std::memcpy(address.sun_path + 1, path.data(), path.size());
  return call(reinterpret_cast<const sockaddr*>(&address),
              static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + path.size()));
}

sockaddr_storage PeerOf(const FileHandle& socket) {
  sockaddr_storage peer{};
  socklen_t size = sizeof peer;
  getpeername(socket.Get(), reinterpret_cast<sockaddr*>(&peer), &size);
  return peer;
}

bool IsSameUser(const FileHandle& socket) {
  ucred peer{};
  socklen_t size = sizeof peer;
  return getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == getuid();
}

void CheckSize(std::size_t message) {
  if (message > std::numeric_limits<std::int32_t>::max()) {
    throw std::length_error("A message must be smaller than 2 GB");
  }
}

}  // namespace

StreamSocket StreamSocket::Connect(const std::string& host, int port, bool no_delay,
                                   std::chrono::milliseconds limit) {
  addrinfo hints{};
  hints.ai_socktype = SOCK_STREAM;
  addrinfo* found = nullptr;
  const std::string target = host + ":" + std::to_string(port);
  if (const int error = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found)) {
    throw std::system_error(std::make_error_code(std::errc::host_unreachable),
                            target + ": " + gai_strerror(error));
  }
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> addresses(found, freeaddrinfo);
  int error = 0;
  for (const addrinfo* address = found; address; address = address->ai_next) {
    FileHandle socket = MakeTCPSocket(address->ai_family);
    error = ConnectWithin(limit, socket, *address);
    if (error) continue;
    if (no_delay) SetNoDelay(socket);
    return StreamSocket(std::move(socket));
  }
  ThrowError(target, error);
}

StreamSocket StreamSocket::ConnectLocal(std::string_view name) {
  FileHandle socket = MakeSocket(AF_UNIX);
  const int failed = WithLocalAddress(name, [&](const sockaddr* address, socklen_t size) {
    return Uninterrupted([&] { return connect(socket.Get(), address, size); });
  });
  if (failed || !IsSameUser(socket)) return {};
  return StreamSocket(std::move(socket));
}

StreamSocket::Clock::time_point StreamSocket::EndOfMegabyte() const {
  return longest_megabyte_.count() > 0 ? Clock::now() + longest_megabyte_
                                       : Clock::time_point::max();
}

// Returns once the socket is ready for the event.
void StreamSocket::Wait(short event, Clock::time_point end, const Patience& patience) const {
  using std::chrono::milliseconds;
  pollfd waiting{socket_.Get(), event, 0};
  auto slice = patience.idle ? patience.slice : milliseconds(5000);
  for (;;) {
    if (end != Clock::time_point::max()) {
      const auto left = std::chrono::ceil<milliseconds>(end - Clock::now());
      if (left.count() <= 0) ThrowError("The other side is too slow", ETIMEDOUT);
      slice = std::min(slice, left);
    }
    const int ready =
        Uninterrupted([&] { return poll(&waiting, 1, static_cast<int>(slice.count())); });
    if (ready < 0) ThrowError("poll");
    if (ready > 0) return;
    CheckIsThere(socket_);
    if (patience.idle) patience.idle();
  }
}

void StreamSocket::Send(std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    std::span<const std::byte> piece = bytes.first(std::min(bytes.size(), kPiece));
    bytes = bytes.subspan(piece.size());
    const auto end = EndOfMegabyte();
    while (!piece.empty()) {
      Wait(POLLOUT, end, {});
      const ssize_t sent = Uninterrupted([&] {
        return send(socket_.Get(), piece.data(), piece.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
      });
      if (sent < 0 && errno == EAGAIN) continue;
      if (sent < 0) ThrowError("send");
      piece = piece.subspan(sent);
    }
  }
}

void StreamSocket::Receive(std::span<std::byte> bytes, const Patience& patience) {
  const auto end = EndOfMegabyte();
  while (!bytes.empty()) {
    if (patience.idle || end != Clock::time_point::max()) Wait(POLLIN, end, patience);
    const ssize_t received =
        Uninterrupted([&] { return recv(socket_.Get(), bytes.data(), bytes.size(), 0); });
    if (received < 0) ThrowError("recv");
    if (received == 0) throw ConnectionClosed("Connection Closed Gracefully.");
    bytes = bytes.subspan(received);
  }
}

void StreamSocket::WriteMessage(std::span<const std::byte> message, TransferPace* pace) {
  CheckSize(message.size());
  const std::uint32_t size = htonl(static_cast<std::uint32_t>(message.size()));
  Send(std::as_bytes(std::span(&size, 1)));
  MovePaced(message.size(), pace, [&](std::size_t chunk) {
    Send(message.first(chunk));
    message = message.subspan(chunk);
  });
}

void StreamSocket::ReadMessage(LocalBuffer& message, const Patience& patience, TransferPace* pace) {
  ReadBytes(message, ReadSize(patience), patience, pace);
}

std::size_t StreamSocket::ReadSize(const Patience& patience) {
  std::uint32_t size = 0;
  Receive(std::as_writable_bytes(std::span(&size, 1)), patience);
  CheckSize(ntohl(size));
  return ntohl(size);
}

void StreamSocket::ReadBytes(LocalBuffer& message, std::size_t count, const Patience& patience,
                             TransferPace* pace) {
  MovePaced(count, pace, [&](std::size_t chunk) {
    while (chunk > 0) {
      const std::size_t piece = std::min(chunk, kPiece);
      Receive({message.Extend(piece), piece}, patience);
      chunk -= piece;
    }
  });
}

bool StreamSocket::IsPeerGone() const {
  pollfd state{socket_.Get(), POLLRDHUP, 0};
  return poll(&state, 1, 0) > 0;
}

std::string StreamSocket::PeerAddress() const {
  const sockaddr_storage peer = PeerOf(socket_);
  const void* address = nullptr;
  if (peer.ss_family == AF_INET) address = &reinterpret_cast<const sockaddr_in&>(peer).sin_addr;
  if (peer.ss_family == AF_INET6) address = &reinterpret_cast<const sockaddr_in6&>(peer).sin6_addr;
  std::array<char, INET6_ADDRSTRLEN> text{};
  if (address) inet_ntop(peer.ss_family, address, text.data(), text.size());
  return text.data();
}

void StreamSocket::Shutdown() {
  shutdown(socket_.Get(), SHUT_RDWR);
}

SocketListener SocketListener::OnTCP(int port, bool no_delay) {
  FileHandle socket = MakeTCPSocket(AF_INET);
  SetOption(socket, SOL_SOCKET, SO_REUSEADDR, 1);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  if (bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) ||
      listen(socket.Get(), SOMAXCONN)) {
    ThrowError("port " + std::to_string(port));
  }
  return {std::move(socket), no_delay};
}

SocketListener SocketListener::OnLocal(std::string_view name) {
  FileHandle socket = MakeSocket(AF_UNIX);
  const int failed = WithLocalAddress(name, [&](const sockaddr* address, socklen_t size) {
    return bind(socket.Get(), address, size);
  });
  if (failed || listen(socket.Get(), SOMAXCONN)) ThrowError(std::string(name));
  return {std::move(socket), false};
}

int SocketListener::Port() const {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(socket_.Get(), reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.sin_port);
}

StreamSocket SocketListener::Accept() {
  for (;;) {
    FileHandle socket(
        Uninterrupted([&] { return accept4(socket_.Get(), nullptr, nullptr, SOCK_CLOEXEC); }));
    if (!socket) {
      if (errno == EINVAL) return {};  // after Shutdown
      if (errno == ECONNABORTED) continue;
      ThrowError("accept");
    }
    if (PeerOf(socket).ss_family == AF_UNIX && !IsSameUser(socket)) continue;
    if (no_delay_) SetNoDelay(socket);
    return StreamSocket(std::move(socket));
  }
}

void SocketListener::Shutdown() {
  shutdown(socket_.Get(), SHUT_RDWR);
}

}  // namespace station
