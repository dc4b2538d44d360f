#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <fstream>
#include <future>
#include <thread>

#include "contract/login.h"
#include "contract/priority.h"
#include "gmock/gmock.h"
#include "host/channels/tcp_channel.h"
#include "host/channels/tcp_server.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "host/server_connection.h"
#include "host/services/secure_data_module.h"
#include "platform/transfer_pace.h"
#include "tests/host/station_test.h"
#include "tests/support/eventually.h"
#include "tests/support/no_file_handles.h"
#include "tests/support/reserved_port.h"

namespace station {
namespace {

// Tells who calls; waits on request until its caller has gone, or until it is told to go on.
class TestService : public TZRSecureRemoteADODataModule, public IPriorityService {
 public:
  static inline std::atomic<bool> is_waiting, client_gone, may_go_on;

  bool GetPriorityValue(const std::string& name, int& value) override {
    is_waiting = name == "wait" || name == "work";
    while (name == "wait" && !IsServedClientGone()) std::this_thread::yield();
    while (name == "work" && !may_go_on) std::this_thread::yield();
    client_gone = IsServedClientGone();
    value = SessionUserID();
    return true;
  }
  // More than what a connection holds that nobody reads from.
  TZRPriorityInfoList GetPriorities() override {
    TZRPriorityInfoList list;
    list.MakePresent();
    list.Add().PriorityName.assign(50 << 20, 'x');
    return list;
  }
  bool GetPriorityName(int, std::string&) override { return false; }
  void PostPriorities(const TZRPriorityInfoList&, const IntArray&, TZRPriorityInfoList&,
                      TZRPriorityInfoList&, IntArray&, TDBPostResultInfo&) override {}
  TZRPriorityInfoList GetPrioritiesOrderByID() override { return {}; }
};

class TCPTest : public StationTest {
 protected:
  TCPTest() { RegisterService<TestService>("PriorityService", 5); }

  static void LogIn(TZRServerConnectionImpl& connection) {
    bool existing, locked_out, deactivated, expired;
    const std::string session = CoLogin(connection)
                                    .Login(TestDatabase::kAdministrator, TestDatabase::kPassword,
                                           false, existing, locked_out, "", deactivated, expired);
    connection.SetClientID(Guid::FromText(session).value());
  }
  static int UserOf(const ServiceConnection& connection, const std::string& name = {}) {
    int value = 0;
    CoPriorityService(connection).GetPriorityValue(name, value);
    return value;
  }
};

TEST_F(TCPTest, CallersNeedASessionWhateverTheirClientIdentifierIs) {
  const TZRIndyTCPServer server({.Port = 0, .DisableNagle = true});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  EXPECT_EQ(connection.message->ClientID,
            Guid::FromText(ViewerConfiguration().InProcessClientID.GetValue()));
  EXPECT_THROW(UserOf(connection), EZRSessionNotFound);

  LogIn(connection);
  EXPECT_GE(UserOf(connection), 0);
  EXPECT_GE(UserOf(TZRServerConnectionImpl(connection)), 0);
}

TEST_F(TCPTest, KeptConnectionsAreMadeAnewWhenTheServerEndsThem) {
  const ReservedPort port;
  const TZRIndyTCPServer::Options options{.Port = port.Number(), .KeepAlive = true};
  auto server = std::make_unique<TZRIndyTCPServer>(options);
  auto channel = std::make_shared<TZRIndyTCPChannel>("127.0.0.1", server->Port());
  channel->KeepAlive = true;
  CoLogin login({std::make_shared<BinMessage>(), channel});
  login.KeepAlive("");
  login.KeepAlive("");
  server.reset();

  int starts = 0;
  channel->OnServerStart = [&](bool) {
    if (++starts == 2) server = std::make_unique<TZRIndyTCPServer>(options);
  };
  login.KeepAlive("");
  EXPECT_EQ(starts, 2);

  server.reset();
  starts = 2;
  channel->MaxAutoRetries = 1;
  EXPECT_THROW(login.KeepAlive(""), std::system_error);
  EXPECT_EQ(starts, 4);
}

// Which this process has open at its end of the port.
bool HasConnections(int port) {
  for (int socket = 0; socket < 1024; ++socket) {
    sockaddr_in6 peer{}, own{};
    socklen_t peer_size = sizeof peer, own_size = sizeof own;
    if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peer_size) == 0 &&
        getsockname(socket, reinterpret_cast<sockaddr*>(&own), &own_size) == 0 &&
        ntohs(own.sin6_port) == port) {
      return true;
    }
  }
  return false;
}

TEST_F(TCPTest, MoreCallersThanConnectionsFollowEachOther) {
  const TZRIndyTCPServer server({.Port = 0, .KeepAlive = true, .MostConnections = 2});
  {
    const StreamSocket idle[] = {StreamSocket::Connect("127.0.0.1", server.Port(), false),
                                 StreamSocket::Connect("127.0.0.1", server.Port(), false)};
    CoLogin(TZRServerConnectionImpl("127.0.0.1:" + std::to_string(server.Port()))).KeepAlive("");
  }
  EXPECT_TRUE(Eventually([&] { return !HasConnections(server.Port()); }));
}

void ConnectTo(const FileHandle& caller, int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  EXPECT_EQ(connect(caller.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
}

// Announces a request of this size and sends as much of it as is given.
FileHandle BeginRequest(int port, std::uint32_t size, std::span<const std::byte> bytes = {}) {
  FileHandle caller(socket(AF_INET, SOCK_STREAM, 0));
  ConnectTo(caller, port);
  size = htonl(size);
  EXPECT_EQ(send(caller.Get(), &size, sizeof size, 0), 4);
  EXPECT_EQ(send(caller.Get(), bytes.data(), bytes.size(), 0), std::ssize(bytes));
  return caller;
}

TEST_F(TCPTest, SlowStrangersMakeRoomForOthers) {
  const TZRIndyTCPServer server({.Port = 0, .KeepAlive = true, .MostConnections = 2});
  const auto start = std::chrono::steady_clock::now();
  const FileHandle slow[] = {BeginRequest(server.Port(), 100), BeginRequest(server.Port(), 100)};
  CoLogin(TZRServerConnectionImpl("127.0.0.1:" + std::to_string(server.Port()))).KeepAlive("");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
}

TEST_F(TCPTest, WhoeverDoesNotReadTheAnswerMakesRoom) {
  const TZRIndyTCPServer server(
      {.Port = 0, .MostConnections = 1, .LongestMegabyte = std::chrono::seconds(2)});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  LogIn(connection);
  LocalBuffer request;
  connection.message->InterfaceName = "PriorityService";
  connection.message->WriteRequest(*FindServiceType("PriorityService")->Find("GetPriorities"), {},
                                   request);
  StreamSocket socket = StreamSocket::Connect("127.0.0.1", server.Port(), false);
  socket.WriteMessage({request.data(), request.size()});
  EXPECT_GE(UserOf(connection), 0);
  EXPECT_EQ(CoPriorityService(connection).GetPriorities()[0].PriorityName.size(), 50u << 20);
}

TEST_F(TCPTest, ARequestThatIsOnlyAnnouncedStopsNobody) {
  const TZRIndyTCPServer server({.Port = 0});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  LogIn(connection);
  const std::string name(3 << 20, 'x');
  const void* const parameters[] = {&name};
  LocalBuffer request;
  connection.message->InterfaceName = "PriorityService";
  connection.message->WriteRequest(*FindServiceType("PriorityService")->Find("GetPriorityValue"),
                                   parameters, request);
  const FileHandle other =
      BeginRequest(server.Port(), 2'000'000'000, {request.data(), request.size()});
  EXPECT_GE(UserOf(connection, name), 0);
}

// What was done is not to be asked for again.
TEST_F(TCPTest, CallsUnderWayAreAnsweredBeforeTheServerEnds) {
  auto server =
      std::make_unique<TZRIndyTCPServer>(TZRIndyTCPServer::Options{.Port = 0, .KeepAlive = true});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server->Port()));
  LogIn(connection);
  TestService::is_waiting = TestService::may_go_on = false;
  auto user = std::async(std::launch::async, [&] { return UserOf(connection, "work"); });
  while (!TestService::is_waiting) std::this_thread::yield();
  auto end = std::async(std::launch::async, [&] { server.reset(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // it is ending
  TestService::may_go_on = true;
  EXPECT_GE(user.get(), 0);
}

TEST_F(TCPTest, AServerThatIsOutOfFileHandlesCanBeEnded) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "The sanitizers need file handles of their own";
#endif
  auto server = std::make_unique<TZRIndyTCPServer>(TZRIndyTCPServer::Options{.Port = 0});
  const FileHandle caller(socket(AF_INET, SOCK_STREAM, 0));
  const NoFileHandles none;
  ConnectTo(caller, server->Port());
  std::this_thread::sleep_for(std::chrono::milliseconds(50));  // it tries to take the caller
  server.reset();
}

// A server that takes requests and ends before it answers.
TEST(TCPChannel, WhatMayHaveBeenDoneIsNotAskedForAgain) {
  SocketListener listener = SocketListener::OnTCP(0, false);
  std::atomic<int> requests = 0;
  std::jthread server([&] {
    while (StreamSocket socket = listener.Accept()) {
      LocalBuffer request;
      socket.ReadMessage(request);
      ++requests;
    }
  });
  CoLogin login({std::make_shared<BinMessage>(),
                 std::make_shared<TZRIndyTCPChannel>("127.0.0.1", listener.Port())});
  EXPECT_THROW(login.KeepAlive(""), std::runtime_error);
  EXPECT_EQ(requests, 1);
  listener.Shutdown();
}

TEST(TCPChannel, AServerThatIsNotFoundIsAskedOnce) {
  const auto channel = std::make_shared<TZRIndyTCPChannel>("no.such.host.invalid", 8090);
  int repeats = 0;
  channel->OnServerStart = [&](bool) { ++repeats; };
  EXPECT_THROW(CoLogin({std::make_shared<BinMessage>(), channel}).KeepAlive(""), std::system_error);
  EXPECT_EQ(repeats, 0);
}

// The parameters can't be unpacked, which nobody finds out who has no session.
TEST_F(TCPTest, StrangersCannotHaveMuchUnpacked) {
  BinMessage message;
  message.UseCompression = true;
  message.InterfaceName = "PriorityService";
  std::string name;
  for (int i = 0; i < 20'000; ++i) name += std::to_string(i * 7919 % 10'007);
  LocalBuffer request;
  const void* const parameters[] = {&name};
  message.WriteRequest(*FindServiceType("PriorityService")->Find("GetPriorityValue"), parameters,
                       request);
  request.Truncate(request.size() - 10'000);
  TCPTransport transport;
  LocalBuffer answer;
  EXPECT_FALSE(DispatchMessage(transport, {request.data(), request.size()}, answer));
  EXPECT_THROW(message.ReadResponse({}, {}, {answer.data(), answer.size()}), EZRSessionNotFound);
}

TEST_F(TCPTest, OnlyASessionAllowsLargePackedRequests) {
  const TZRIndyTCPServer server({.Port = 0});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  connection.SetUseCompression(true);
  const std::string large(2 << 20, 'x');
  EXPECT_THAT([&] { CoLogin(connection).KeepAlive(large); },
              testing::ThrowsMessage<EROException>(testing::HasSubstr("need a session")));
  LogIn(connection);
  EXPECT_GE(UserOf(connection, large), 0);
}

// Longer than a connection may be idle.
TEST_F(TCPTest, ARequestMayHaveAGap) {
  struct : TransferPace {
    std::size_t NextChunk(std::size_t most) override {
      if (most > 1 << 20) return most / 2;
      std::this_thread::sleep_for(std::chrono::milliseconds(2100));
      return most;
    }
    void Moved(std::size_t, std::chrono::duration<double, std::milli>) override {}
  } pace;
  const TZRIndyTCPServer server({.Port = 0});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  LogIn(connection);
  const std::string name(2 << 20, 'x');
  const void* const parameters[] = {&name};
  LocalBuffer request, answer;
  connection.message->InterfaceName = "PriorityService";
  connection.message->WriteRequest(*FindServiceType("PriorityService")->Find("GetPriorityValue"),
                                   parameters, request);
  StreamSocket socket = StreamSocket::Connect("127.0.0.1", server.Port(), true);
  socket.WriteMessage({request.data(), request.size()}, &pace);
  socket.ReadMessage(answer);
  EXPECT_GT(answer.size(), 0u);
}

// Several images on their way over a slow line take long for each megabyte.
TEST_F(TCPTest, WhoeverIsKnownMaySendSlowly) {
  struct Pace : TransferPace {
    std::size_t NextChunk(std::size_t most) override {
      if (!std::exchange(has_begun, true)) return 100'000;
      std::this_thread::sleep_for(std::chrono::milliseconds(1500));
      return most;
    }
    void Moved(std::size_t, std::chrono::duration<double, std::milli>) override {}
    bool has_begun = false;
  };
  const TZRIndyTCPServer server({.Port = 0, .LongestBeginning = std::chrono::seconds(1)});
  TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(server.Port()));
  LogIn(connection);
  connection.message->InterfaceName = "PriorityService";
  for (const std::size_t size : {300'000, 3'000'000}) {
    const std::string name(size, 'x');
    const void* const parameters[] = {&name};
    LocalBuffer request, answer;
    connection.message->WriteRequest(*FindServiceType("PriorityService")->Find("GetPriorityValue"),
                                     parameters, request);
    StreamSocket socket = StreamSocket::Connect("127.0.0.1", server.Port(), true);
    Pace pace;
    socket.WriteMessage({request.data(), request.size()}, &pace);
    socket.ReadMessage(answer);
    EXPECT_GT(answer.size(), 0u);
  }
}

// The most memory that this process has had, in KB.
long PeakMemory() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmHWM:")) return std::stol(line.substr(6));
  }
  return 0;
}

TEST_F(TCPTest, OfAStrangersLongRequestOnlyTheBeginningIsKept) {
  const TZRIndyTCPServer server({.Port = 0, .KeepAlive = true});
  BinMessage message;
  message.InterfaceName = "PriorityService";
  const std::string name(100 << 20, 'x');
  LocalBuffer request, answer;
  const void* const parameters[] = {&name};
  const Operation& operation = *FindServiceType("PriorityService")->Find("GetPriorityValue");
  message.WriteRequest(operation, parameters, request);
  WriteWholeFile("/proc/self/clear_refs", "5");  // begins to count anew
  const long before = PeakMemory();
  StreamSocket socket = StreamSocket::Connect("127.0.0.1", server.Port(), true);
  for (int time = 0; time < 2; ++time) {
    answer.Truncate(0);
    socket.WriteMessage({request.data(), request.size()});
    socket.ReadMessage(answer);
    EXPECT_THROW(message.ReadResponse({}, {}, {answer.data(), answer.size()}), EZRSessionNotFound);
  }
  EXPECT_LT(PeakMemory() - before, 20 << 10);
}

TEST_F(TCPTest, AWaitingCallCanBeEndedAndTheServiceNoticesThat) {
  const TZRIndyTCPServer server({.Port = 0});
  auto channel = std::make_shared<TZRIndyTCPChannel>("127.0.0.1", server.Port());
  channel->Timeout = std::chrono::milliseconds(5);
  auto message = std::make_shared<BinMessage>();
  bool existing, locked_out, deactivated, expired;
  message->ClientID =
      Guid::FromText(CoLogin({message, channel})
                         .Login(TestDatabase::kAdministrator, TestDatabase::kPassword, false,
                                existing, locked_out, "", deactivated, expired))
          .value();
  TestService::client_gone = false;
  const std::jthread impatient([&] {
    while (!TestService::is_waiting) std::this_thread::yield();
    channel->Terminate();
  });
  EXPECT_THROW(UserOf({message, channel}, "wait"), EAbort);
  while (!TestService::client_gone) std::this_thread::yield();
}

}  // namespace
}  // namespace station
