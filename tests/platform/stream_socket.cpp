/*
 * Tests messages and connections with both ends in this one process, over local names and over TCP
 * on the loopback address. Where messages are exchanged, a second thread plays the other end,
 * because reading and writing may block. The local names contain the process id, so that test
 * programs running at the same time don't meet.
 */
#include "platform/stream_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "gmock/gmock.h"
#include "platform/transfer_pace.h"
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
  // Nobody listens under this name yet, and that gives an empty socket rather than an exception.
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
  // Closing this end makes the echo thread's read throw ConnectionClosed, its normal way out. The
  // thread is joined when echo is destroyed, which would otherwise wait forever.
  socket = {};
}

// A pace leaves the last bytes of a transfer alone. If it saw a message by the megabyte, it would
// never slow down on a fast link.
TEST(StreamSocket, LongMessagesArePacedAsAWhole) {
  // Notes how much is left at each request and grants at most 2,000,000 bytes. For 5,000,000 bytes
  // both ends must therefore ask with 5,000,000, then 3,000,000, then 1,000,000.
  struct Pace : TransferPace {
    std::vector<std::size_t> left;
    std::size_t NextChunk(std::size_t most) override {
      left.push_back(most);
      return std::min<std::size_t>(most, 2'000'000);
    }
    void Moved(std::size_t, std::chrono::duration<double, std::milli>) override {}
  } sending, receiving;
  const std::string name = "paced " + std::to_string(getpid());
  SocketListener listener = SocketListener::OnLocal(name);
  const std::string message(5'000'000, 'x');
  std::jthread sender(
      [&] { listener.Accept().WriteMessage(std::as_bytes(std::span(message)), &sending); });
  LocalBuffer received;
  StreamSocket::ConnectLocal(name).ReadMessage(received, {}, &receiving);
  // The receiver can be done while WriteMessage is still finishing, so the thread must end before
  // sending is read.
  sender.join();
  EXPECT_EQ(received.size(), message.size());
  for (const Pace& pace : {sending, receiving}) {
    EXPECT_THAT(pace.left, testing::ElementsAre(5'000'000, 3'000'000, 1'000'000));
  }
}

TEST(StreamSocket, DoesNotWaitForeverForAComputerThatIsOff) {
  EXPECT_EQ(FullListener().Failure(), std::errc::timed_out);
}

// After how many idle seconds a connection of this process counts as lost; 0: never.
int SecondsUntilLost(int socket) {
  const auto option = [&](int level, int name) {
    int value = 0;
    socklen_t size = sizeof value;
    getsockopt(socket, level, name, &value, &size);
    return value;
  };
  // The times can be read even when keepalive is off, but then they have no effect.
  if (!option(SOL_SOCKET, SO_KEEPALIVE)) return 0;
  // The idle time before the first probe, plus the wait for every probe that goes unanswered. With
  // the usual Linux values that is 7200 + 75 * 9 = 7875 seconds, far above the 60 allowed below.
  return option(IPPROTO_TCP, TCP_KEEPIDLE) +
         option(IPPROTO_TCP, TCP_KEEPINTVL) * option(IPPROTO_TCP, TCP_KEEPCNT);
}

// Nor for the answer of one that has lost its power meanwhile: the system looks after it.
TEST(StreamSocket, ConnectionsNoticeThatTheOtherComputerIsGone) {
  SocketListener listener = SocketListener::OnTCP(0, false);
  const StreamSocket caller = StreamSocket::Connect("127.0.0.1", listener.Port(), false);
  const StreamSocket called = listener.Accept();
  int connections = 0;
  // Goes through all open descriptors of the process to find both ends. Files drop out at
  // getsockname, and the listener at getpeername because it has no peer.
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int socket = std::stoi(file.path().filename());
    sockaddr_in own{}, other{};
    socklen_t size = sizeof own;
    if (getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size)) continue;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&other), &size)) continue;
    // The accepted end has the listener's port as its own, the calling end has it as its peer's.
    if (ntohs(own.sin_port) != listener.Port() && ntohs(other.sin_port) != listener.Port())
      continue;
    ++connections;
    EXPECT_THAT(SecondsUntilLost(socket), testing::AllOf(testing::Gt(0), testing::Le(60)));
  }
  // Without this count the test would also pass if the loop had found no connection to check.
  EXPECT_EQ(connections, 2);
}

}  // namespace
}  // namespace station
