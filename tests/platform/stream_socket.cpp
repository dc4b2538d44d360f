#include "platform/stream_socket.h"

#include <fmt/format.h>
#include <unistd.h>

#include <fstream>
#include <sstream>
#include <string>
#include <system_error>
#include <thread>

#include "gtest/gtest.h"
#include "tests/support/full_listener.h"

namespace station {
namespace {

std::string Read(StreamSocket& socket) {
  LocalBuffer message;
  socket.ReadMessage(message);
  return {reinterpret_cast<const char*>(message.data()), message.size()};
}

TEST(StreamSocket, CarriesMessagesOfAnySize) {
  const std::string name = "test " + std::to_string(getpid());
  EXPECT_FALSE(StreamSocket::ConnectLocal(name));
  SocketListener listener = SocketListener::OnLocal(name);
  std::jthread echo([&] {
    StreamSocket socket = listener.Accept();
    for (;;) {
      try {
        const std::string message = Read(socket);
        socket.WriteMessage(std::as_bytes(std::span(message)));
      } catch (const ConnectionClosed&) {
        return;
      }
    }
  });
  StreamSocket socket = StreamSocket::ConnectLocal(name);
  ASSERT_TRUE(socket);
  for (const std::string& message :
       {std::string(), std::string("x"), std::string(5'000'000, 'y')}) {
    socket.WriteMessage(std::as_bytes(std::span(message)));
    EXPECT_EQ(Read(socket), message);
  }
  socket = {};
}

TEST(StreamSocket, DoesNotWaitForeverForAComputerThatIsOff) {
  EXPECT_EQ(FullListener().Failure(), std::errc::timed_out);
}

// Nor for the answer of one that has lost its power meanwhile: the system looks after it.
TEST(StreamSocket, ConnectionsNoticeThatTheOtherComputerIsGone) {
  SocketListener listener = SocketListener::OnTCP(0, false);
  const StreamSocket caller = StreamSocket::Connect("127.0.0.1", listener.Port(), false);
  const StreamSocket called = listener.Accept();
  const std::string port = fmt::format(":{:04X}", listener.Port());
  std::ifstream connections("/proc/net/tcp");
  int watched = 0;
  for (std::string line; std::getline(connections, line);) {
    std::istringstream columns(line);
    std::string number, local, remote, state, queues, timer;
    columns >> number >> local >> remote >> state >> queues >> timer;
    const bool is_ours = local.ends_with(port) || remote.ends_with(port);
    watched += is_ours && state == "01" && timer.starts_with("02:");  // connected, kept alive
  }
  EXPECT_EQ(watched, 2);
}

}  // namespace
}  // namespace station
