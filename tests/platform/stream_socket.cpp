#include "platform/stream_socket.h"

#include <string>
#include <thread>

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

}  // namespace
}  // namespace station
