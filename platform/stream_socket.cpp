#include "platform/stream_socket.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <limits>
#include <system_error>

namespace station {
namespace {

// A size that the other side only claims must not cost memory that its bytes do not fill.
constexpr std::size_t kPiece = 1 << 20;

[[noreturn]] void ThrowError(std::string_view what) {
  throw std::system_error(errno, std::generic_category(), std::string(what));
}

// Repeats a call that a signal interrupted.
template <typename Call>
auto Uninterrupted(Call&& call) {
  auto result = call();
  while (result < 0 && errno == EINTR) result = call();
  return result;
}

FileHandle MakeLocalSocket() {
  FileHandle socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  if (!socket) ThrowError("socket");
  return socket;
}

// Names live apart from the file system and go with their socket.
template <typename Call>
int WithLocalAddress(std::string_view name, Call&& call) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  const std::string path = "tolvane-station/" + std::to_string(getuid()) + "/" + std::string(name);
  if (path.size() >= sizeof(address.sun_path)) {
    errno = ENAMETOOLONG;
    return -1;
  }
  std::memcpy(address.sun_path + 1, path.data(), path.size());
  return call(reinterpret_cast<const sockaddr*>(&address),
              static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + path.size()));
}

bool IsSameUser(const FileHandle& socket) {
  ucred peer{};
  socklen_t size = sizeof(peer);
  return getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
         peer.uid == getuid();
}

void Send(int socket, std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t sent =
        Uninterrupted([&] { return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL); });
    if (sent < 0) ThrowError("send");
    bytes = bytes.subspan(sent);
  }
}

void Receive(int socket, std::span<std::byte> bytes) {
  while (!bytes.empty()) {
    const ssize_t received =
        Uninterrupted([&] { return recv(socket, bytes.data(), bytes.size(), 0); });
    if (received < 0) ThrowError("recv");
    if (received == 0) throw ConnectionClosed("Connection closed by the other side");
    bytes = bytes.subspan(received);
  }
}

}  // namespace

StreamSocket StreamSocket::ConnectLocal(std::string_view name) {
  FileHandle socket = MakeLocalSocket();
  const int failed = WithLocalAddress(name, [&](const sockaddr* address, socklen_t size) {
    return Uninterrupted([&] { return connect(socket.Get(), address, size); });
  });
  if (failed || !IsSameUser(socket)) return {};
  return StreamSocket(std::move(socket));
}

void StreamSocket::WriteMessage(std::span<const std::byte> message) {
  if (message.size() > std::numeric_limits<std::int32_t>::max()) {
    throw std::length_error("A message of 2 GB or more can't be sent");
  }
  std::array<std::byte, 4> size;
  for (int i = 0; i < 4; ++i) size[i] = static_cast<std::byte>(message.size() >> (24 - 8 * i));
  Send(socket_.Get(), size);
  Send(socket_.Get(), message);
}

void StreamSocket::ReadMessage(LocalBuffer& message) {
  std::array<std::byte, 4> bytes;
  Receive(socket_.Get(), bytes);
  std::size_t left = 0;
  for (const std::byte byte : bytes) left = left << 8 | std::to_integer<std::size_t>(byte);
  while (left > 0) {
    const std::size_t count = std::min(left, kPiece);
    Receive(socket_.Get(), {message.Extend(count), count});
    left -= count;
  }
}

LocalListener::LocalListener(std::string_view name) : socket_(MakeLocalSocket()) {
  const int failed = WithLocalAddress(name, [&](const sockaddr* address, socklen_t size) {
    return bind(socket_.Get(), address, size);
  });
  if (failed || listen(socket_.Get(), SOMAXCONN)) ThrowError("listen as " + std::string(name));
}

StreamSocket LocalListener::Accept() {
  for (;;) {
    FileHandle socket(
        Uninterrupted([&] { return accept4(socket_.Get(), nullptr, nullptr, SOCK_CLOEXEC); }));
    if (!socket) ThrowError("accept");
    if (IsSameUser(socket)) return StreamSocket(std::move(socket));
  }
}

}  // namespace station
