#include "platform/stream_socket.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <system_error>
#include <thread>
#include <vector>

#include "gtest/gtest.h"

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

// A listener whose queue is full answers as little as a computer that is off.
TEST(StreamSocket, DoesNotWaitForeverForAComputerThatIsOff) {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 0), 0);
  getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
  std::vector<StreamSocket> waiting;
  const auto connect = [&] {
    waiting.push_back(StreamSocket::Connect("127.0.0.1", ntohs(address.sin_port), false,
                                            std::chrono::milliseconds(50)));
  };
  try {
    for (int i = 0; i < 10; ++i) connect();
    FAIL();
  } catch (const std::system_error& error) {
    EXPECT_EQ(error.code(), std::errc::timed_out);
  }
  close(listener);
}

}  // namespace
}  // namespace station
