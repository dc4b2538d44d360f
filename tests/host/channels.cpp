#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "host/channels/dll_channel.h"
#include "host/channels/win_message_channel.h"
#include "host/exceptions.h"
#include "host/server_connection.h"
#include "platform/rpc/exceptions.h"
#include "platform/stream_socket.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

std::string Exchange(TransportChannel& channel, const std::string& request) {
  std::string answer;
  channel.Dispatch(std::as_bytes(std::span(request)), [&](std::span<const std::byte> response) {
    answer.assign(reinterpret_cast<const char*>(response.data()), response.size());
  });
  return answer;
}

TEST(WinMessageChannel, StartsItsServerWhenNobodyListens) {
  const std::string id = "{TEST-" + std::to_string(getpid()) + "}";
  TZRWinMessageChannel channel(id);
  EXPECT_THAT([&] { Exchange(channel, "?"); },
              ThrowsMessage<EROException>("Cannot find server \"" + id + "\""));

  std::jthread server;
  channel.OnServerStart = [&](bool) {
    server =
        std::jthread([listener = std::make_shared<SocketListener>(SocketListener::OnLocal(id))] {
          StreamSocket socket = listener->Accept();
          LocalBuffer message;
          socket.ReadMessage(message);
          message.Append(std::as_bytes(std::span("!", 1)));
          socket.WriteMessage({message.data(), message.size()});
        });
  };
  EXPECT_EQ(Exchange(channel, "hello"), "hello!");
}

TEST(ServerConnection, UrlsThatLeadNowhere) {
  const std::filesystem::path text_file =
      std::filesystem::temp_directory_path() / ("no library " + std::to_string(getpid()) + ".so");
  std::ofstream(text_file) << "no library";
  const struct {
    std::string url;
    std::string message;
  } cases[] = {
      {"", "Server connection URL value is invalid"},
      {"somewhere", "Server connection URL value is invalid: somewhere"},
      {"/no/such/library.so", "Cannot locate /no/such/library.so"},
      {text_file, "Not a RemObjects DLL"},
  };
  for (const auto& [url, message] : cases) {
    EXPECT_THAT([&] { TZRServerConnectionImpl{url}; },
                ThrowsMessage<EZRServerConnectionFault>(HasSubstr(message)))
        << url;
  }
  std::filesystem::remove(text_file);
}

TEST(ServerConnection, ACopyHasTheSameCallerAndItsOwnChannel) {
  TZRServerConnectionImpl connection("tolvane_direct_channel");
  EXPECT_TRUE(connection.IsLocal());
  const Guid session = Guid::New();
  connection.SetClientID(session);
  const TZRServerConnectionImpl copy = connection;
  EXPECT_EQ(copy.message->ClientID, session);
  EXPECT_TRUE(copy.message->DirectChannel);
  EXPECT_NE(copy.message, connection.message);
  EXPECT_NE(copy.channel, connection.channel);
}

}  // namespace
}  // namespace station
