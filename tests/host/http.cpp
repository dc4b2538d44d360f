#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <future>
#include <thread>
#include <tuple>
#include <utility>
#include <vector>

#include "contract/login.h"
#include "contract/newcropintegrationlibrary.h"
#include "gmock/gmock.h"
#include "host/channels/http_channel.h"
#include "host/channels/tcp_channel.h"
#include "host/channels/tcp_server.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "host/server_connection.h"
#include "host/service_locator.h"
#include "platform/exceptions.h"
#include "platform/file_handle.h"
#include "platform/transfer_pace.h"
#include "tests/host/station_test.h"
#include "tests/support/full_listener.h"
#include "tests/support/http_server.h"

namespace station {
namespace {

using NewCropIntegrationLibrary::CoNewCropIntegrationService;
using ::testing::HasSubstr;
using ::testing::ThrowsMessage;

struct Page {
  HttpResponse response;
  std::string body;
};

Page Get(TZRWinInetHTTPChannel& channel, const std::string& url, bool abort_on_error = false) {
  Page page;
  page.response = channel.Dispatch(
      {.url = url, .headers = {{"X-Test", "1"}, {"X-Empty", ""}}},
      [&](std::uint64_t offset, std::span<const std::byte> bytes) {
        page.body.resize(offset);
        page.body.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      },
      abort_on_error);
  return page;
}

// Service messages by HTTP, as a server of a practice takes them.
using HttpServiceTest = StationTest;

TEST_F(HttpServiceTest, ServicesAnswerByHttp) {
  struct : Transport {
  } transport;
  bool is_starting = true;
  const HttpServer server([&](const HttpServer::Request& request) {
    EXPECT_EQ(request.verb + " " + request.path, "POST /our%20station/bin");
    if (std::exchange(is_starting, false)) return HttpServer::Answer("503 Starting", "");
    LocalBuffer answer;
    const bool answered =
        DispatchMessage(transport, std::as_bytes(std::span(request.body)), answer);
    return HttpServer::Answer(
        answered ? "200 OK" : "500 Fault",
        std::string(reinterpret_cast<const char*>(answer.data()), answer.size()));
  });
  const TZRServerConnectionImpl connection(server.Url() + "/our station/bin ");
  bool existing, locked_out, deactivated, expired;
  const std::string session = CoLogin(connection)
                                  .Login(TestDatabase::kAdministrator, TestDatabase::kPassword,
                                         false, existing, locked_out, "", deactivated, expired);
  EXPECT_TRUE(Guid::FromText(session));
  TerminateHandler();
  EXPECT_THAT([&] { CoLogin(connection).Logout(session); },
              ThrowsMessage<EROException>(HasSubstr("Class factory for interface Login")));
}

TEST_F(HttpServiceTest, ChannelsTellHowFarACallIs) {
  struct : Transport {
  } transport;
  const HttpServer web([&](const HttpServer::Request& request) {
    LocalBuffer answer;
    DispatchMessage(transport, std::as_bytes(std::span(request.body)), answer);
    return HttpServer::Answer("200 OK", {reinterpret_cast<char*>(answer.data()), answer.size()});
  });
  const TZRIndyTCPServer server({.Port = 0});
  const std::shared_ptr<TransportChannel> channels[] = {
      std::make_shared<TZRWinInetHTTPChannel>(web.Url()),
      std::make_shared<TZRIndyTCPChannel>("127.0.0.1", server.Port())};
  for (const auto& channel : channels) {
    using enum TProgressType;
    using enum TProgressDirection;
    std::vector<std::pair<TProgressType, TProgressDirection>> steps;
    std::int64_t to_send = 0, received = 0, to_receive = 0;
    channel->OnProgress = [&](TProgressType type, TProgressDirection direction, std::int64_t bytes,
                              std::int64_t size) {
      const std::pair step(type, direction);
      if (steps.empty() || steps.back() != step) steps.push_back(step);
      if (direction == pdSending) to_send = size;
      if (type == ptInProgress) std::tie(received, to_receive) = std::pair(bytes, size);
    };
    channel->CalcDispatchSpeed = true;
    CoLogin({std::make_shared<BinMessage>(), channel}).KeepAlive("");
    EXPECT_THAT(steps, ::testing::ElementsAre(
                           std::pair(ptStart, pdSending), std::pair(ptDone, pdSending),
                           std::pair(ptStart, pdReceiving), std::pair(ptInProgress, pdReceiving),
                           std::pair(ptDone, pdReceiving)));
    EXPECT_GT(to_send, 0);
    EXPECT_GT(received, 0);
    EXPECT_EQ(received, to_receive);
    EXPECT_EQ(channel->DispatchSpeedInfo.SendDataSize, to_send);
    EXPECT_EQ(channel->DispatchSpeedInfo.ReceiveDataSize, received);
  }
}

TEST_F(HttpServiceTest, ARoleGoesToTheFirstServerThatCanBeReached) {
  const HttpServer server(
      [](const HttpServer::Request&) { return HttpServer::Answer("200 OK", ""); });
  const std::string nobody = "http://127.0.0.1:1", first = server.Url() + "/1";
  auto& locator = TServiceLocator::GetInstance();
  locator.Connect(ServerRole::CacheServer, {nobody, first, server.Url() + "/2", nobody});
  EXPECT_EQ(locator.GetConnection(ServerRole::CacheServer).URL(), first);
  locator.Connect(ServerRole::CacheServer, {nobody + "/1", nobody + "/2"});
  EXPECT_EQ(locator.GetConnection(ServerRole::CacheServer).URL(), nobody + "/2");
}

TEST(ServerConnection, CopiesWaitAsLongAsTheirOriginal) {
  const auto http = [](const ServiceConnection& connection) {
    return std::dynamic_pointer_cast<TZRWinInetHTTPChannel>(connection.channel);
  };
  const TZRServerConnectionImpl connection("http://127.0.0.1:1");
  http(connection)->ConnectTimeout = std::chrono::seconds(3);
  http(connection)->SendReceiveTimeout = std::chrono::seconds(7);
  int disconnections = 0;
  http(connection)->OnDisconnect = [&](bool&) { ++disconnections; };
  const TZRServerConnectionImpl copy = connection;
  EXPECT_EQ(http(copy)->ConnectTimeout, std::chrono::seconds(3));
  EXPECT_EQ(http(copy)->SendReceiveTimeout, std::chrono::seconds(7));
  bool retry = false;
  http(copy)->OnDisconnect(retry);
  EXPECT_EQ(disconnections, 1);
}

// The services for prescriptions and documents, which are others' and speak SOAP.
TEST_F(HttpServiceTest, OutsideServicesAreOnTheConfiguredServer) {
  auto& url = ViewerConfiguration().WebServerLocalBaseURL;
  const auto search = [](const std::string& drug) {
    NewCropIntegrationLibrary::ZRWSDrugSearchReturn found;
    CoNewCropIntegrationService(
        TServiceLocator::GetInstance().GetConnection(ServerRole::NewCropIntegrationService))
        .SearchDrug(drug, found);
    return found.Message;
  };
  EXPECT_THROW(search("x"), EZRServerConnectionFault);

  const HttpServer server([](const HttpServer::Request& request) {
    EXPECT_EQ(request.path, "/wcfservices/NewCropIntegrationService.svc");
    EXPECT_EQ(request.headers.at("Content-Type"), "text/xml; charset=utf-8");
    EXPECT_EQ(request.headers.at("SOAPAction"),
              "\"http://tempuri.org/INewCropIntegrationService/SearchDrug\"");
    const auto answer = [](const std::string& status, const std::string& body) {
      return HttpServer::Answer(status, "<Envelope><Body>" + body + "</Body></Envelope>");
    };
    if (request.body.find("<partialDrugName>Aspirin<") == std::string::npos) {
      return answer("500 Error", "<Fault><faultstring>No such drug</faultstring></Fault>");
    }
    return answer("200 OK",
                  "<SearchDrugResponse><SearchDrugResult><Status>SUCCESS</Status>"
                  "</SearchDrugResult><drugSearchReturn><Message>found</Message>"
                  "</drugSearchReturn></SearchDrugResponse>");
  });
  url.SetValue(server.Url());
  EXPECT_EQ(search("Aspirin"), "found");
  EXPECT_THAT([&] { search("Mud"); }, ThrowsMessage<EROException>("No such drug"));
  url.SetValue("");
}

TEST(HttpChannel, TheStatusTellsFailuresFromAnswers) {
  const HttpServer server([](const HttpServer::Request& request) {
    EXPECT_EQ(request.headers.at("X-Test"), "1");
    EXPECT_EQ(request.headers.at("X-Empty"), "");
    return HttpServer::Answer(request.path.substr(1) + " Some text", "body",
                              "X-Reply: value of it\r\n");
  });
  TZRWinInetHTTPChannel channel;
  for (const int status : {200, 299, 300, 404, 500}) {
    const std::string url = server.Url() + "/" + std::to_string(status);
    const Page page = Get(channel, url);
    EXPECT_EQ(page.response.status, status);
    EXPECT_EQ(page.response.status_text, "Some text");
    EXPECT_EQ(page.response.headers.at("x-reply"), "value of it");
    EXPECT_EQ(page.body, "body");
    if (status == 300 || status == 404) {
      EXPECT_THAT([&] { Get(channel, url, true); },
                  ThrowsMessage<EZRWinHttpException>("Http Error: Some text (" +
                                                     std::to_string(status) + ")"));
    } else {
      Get(channel, url, true);
    }
  }
}

TEST(HttpChannel, AWebServerThatFailsIsNamedAsTheCause) {
  const HttpServer server([](const HttpServer::Request&) {
    return HttpServer::Answer("500 Out of memory", "<html></html>", "Content-Type: text/html\r\n");
  });
  EXPECT_THAT([&] { CoLogin(TZRServerConnectionImpl(server.Url())).KeepAlive(""); },
              ThrowsMessage<EZRWinHttpException>("Http Error: Out of memory (500)"));

  const HttpServer other([](const HttpServer::Request&) { return std::string("\x15\x03\x01"); });
  EXPECT_THAT([&] { CoLogin(TZRServerConnectionImpl(other.Url())).KeepAlive(""); },
              ThrowsMessage<EZRWinHttpException>(HasSubstr("HTTP/0.9")));
}

TEST(HttpChannel, BrokenConnectionsAreTriedAgain) {
  int requests = 0;
  const HttpServer server([&](const HttpServer::Request&) {
    return ++requests % 3 ? std::string() : HttpServer::Answer("200 OK", "at last");
  });
  TZRWinInetHTTPChannel channel;
  channel.MaxAutoRetries = 2;
  EXPECT_EQ(Get(channel, server.Url()).body, "at last");
  channel.MaxAutoRetries = 1;
  EXPECT_THAT([&] { Get(channel, server.Url()); },
              ThrowsMessage<EZRWinHttpChannelFailureException>(testing::StartsWith(
                  "Could not connect to Brandolwick: Error Message: WinHttpSendData Failure 12030 "
                  "- 1 Retries Exhausted: ")));
}

TEST(HttpChannel, WhatMayHaveBeenDoneIsNotAskedForAgain) {
  int orders = 0;
  const HttpServer server([&](const HttpServer::Request&) {
    ++orders;
    return std::string();
  });
  const auto channel = std::make_shared<TZRWinInetHTTPChannel>(server.Url());
  EXPECT_THAT(
      [&] {
        CoLogin({std::make_shared<BinMessage>(), channel}).KeepAlive("");
      },
      ThrowsMessage<EZRWinHttpException>(HasSubstr("may have done")));
  EXPECT_EQ(orders, 1);
}

TEST(HttpChannel, AnOrderTakesNoConnectionThatItsServerMayBeClosing) {
  int orders = 0;
  const HttpServer server([&](const HttpServer::Request&) {
    ++orders;
    return std::string("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
  });
  TZRWinInetHTTPChannel channel;
  const auto order = [&] {
    channel.Dispatch({.url = server.Url(),
                      .verb = "POST",
                      .body_size = 1,
                      .read_body = [](std::uint64_t, std::span<std::byte>) {}},
                     {}, true);
  };
  order();
  std::this_thread::sleep_for(std::chrono::milliseconds(2100));
  EXPECT_NO_THROW(order());
  EXPECT_EQ(orders, 2);
}

TEST(HttpChannel, WhatCannotBeAskedFor) {
  TZRWinInetHTTPChannel channel;
  channel.MaxAutoRetries = 0;
  EXPECT_THAT([&] { Get(channel, ""); }, ThrowsMessage<EROException>("Unspecified TargetURL"));
  EXPECT_THAT([&] { Get(channel, "ftp://127.0.0.1/"); },
              ThrowsMessage<EZRWinHttpException>("Invalid URL format"));
  EXPECT_THAT(
      [&] { Get(channel, "http://no.such.host.invalid/"); },
      ThrowsMessage<EZRWinHttpChannelFailureException>(HasSubstr("Could not resolve host")));
}

// A listener whose queue is full answers as little as a computer that is off.
TEST(HttpChannel, AServerThatIsOffIsAskedOnce) {
  struct Channel : TZRWinInetHTTPChannel {
    using TZRWinInetHTTPChannel::TZRWinInetHTTPChannel;
    bool Retry(const std::exception& failure, bool from_server) override {
      return repeats = TZRWinInetHTTPChannel::Retry(failure, from_server);
    }
    bool repeats = true;
  };
  const FullListener listener;
  for (const std::string& url : {"http://127.0.0.1:" + std::to_string(listener.Port()),
                                 std::string("http://no.such.host.invalid")}) {
    const auto channel = std::make_shared<Channel>(url);
    channel->ConnectTimeout = std::chrono::milliseconds(50);
    EXPECT_THAT(
        [&] {
          CoLogin({std::make_shared<BinMessage>(), channel}).KeepAlive("");
        },
        ThrowsMessage<EZRWinHttpChannelFailureException>(HasSubstr(" - 0 Retries")));
    EXPECT_FALSE(channel->repeats);
  }
}

// A notebook in another network has connections that are silent for good.
TEST(HttpChannel, ANewConnectionIsTriedWhereAnOldOneIsSilent) {
  const FileHandle listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  ASSERT_EQ(listen(listener.Get(), 2), 0);  // at any port
  sockaddr_in address{};
  socklen_t size = sizeof address;
  getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&address), &size);
  const std::jthread server([&] {  // answers one request for each connection
    std::vector<FileHandle> kept;
    for (const std::string body : {"a", "b"}) {
      const int client = kept.emplace_back(accept(listener.Get(), nullptr, nullptr)).Get();
      char request[4096];
      recv(client, request, sizeof request, 0);
      const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n" + body;
      send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
      if (body == "b") recv(client, request, sizeof request, 0);
    }
  });
  const std::string url = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
  TZRWinInetHTTPChannel channel;
  channel.SendReceiveTimeout = std::chrono::seconds(1);
  EXPECT_EQ(Get(channel, url).body, "a");
  EXPECT_NO_THROW(EXPECT_EQ(Get(channel, url).body, "b"));
  shutdown(listener.Get(), SHUT_RDWR);
}

TEST(HttpChannel, ATestOfTheConnectionFailsWithoutAskingWhetherToGoOn) {
  TZRWinInetHTTPChannel channel("http://127.0.0.1:1");
  channel.OnDisconnect = [](bool&) { throw EAbort("Nobody should be asked"); };
  EXPECT_THROW(channel.TestConnection(), EZRWinHttpChannelFailureException);
}

TEST(HttpChannel, LargeBodiesTravelWholeAtBackgroundPace) {
  std::string received;
  const HttpServer server([&](const HttpServer::Request& request) {
    received = request.body;
    return HttpServer::Answer("200 OK", request.body);
  });
  std::string body(3'000'000, ' ');
  for (std::size_t i = 0; i < body.size(); ++i) body[i] = static_cast<char>(i * i);
  TZRWinInetHTTPChannel channel;
  channel.Priority = TZRNetworkTransferPriority::ZRTransferPriorityBackgroundHigh;
  std::string answer;
  channel.Dispatch(
      {.url = server.Url(),
       .verb = "PUT",
       .body_size = body.size(),
       .read_body =
           [&](std::uint64_t offset, std::span<std::byte> buffer) {
             body.copy(reinterpret_cast<char*>(buffer.data()), buffer.size(), offset);
           }},
      [&](std::uint64_t, std::span<const std::byte> bytes) {
        answer.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      },
      true);
  EXPECT_EQ(received, body);
  EXPECT_EQ(answer, body);
}

// A server that takes long to answer would otherwise look like a crowded link.
TEST(HttpChannel, ThePaceLearnsWhatTheLinkTookNotTheServer) {
  struct : TransferPace {
    std::size_t NextChunk(std::size_t most) override { return most; }
    void Moved(std::size_t bytes, std::chrono::duration<double, std::milli>) override {
      moved.set_value(bytes);
    }
    std::promise<std::size_t> moved;
  } pace;
  auto moved = pace.moved.get_future();
  const HttpServer server([&](const HttpServer::Request&) {
    const bool is_known = moved.wait_for(std::chrono::minutes(1)) == std::future_status::ready;
    return HttpServer::Answer(is_known ? "200 OK" : "500 Too late", "");
  });
  HttpClient client;
  client.upload_pace = &pace;
  const HttpResponse response = client.Exchange(
      {.url = server.Url(),
       .verb = "PUT",
       .body_size = 100'000,
       .read_body = [](std::uint64_t,
                       std::span<std::byte> buffer) { std::ranges::fill(buffer, std::byte()); }},
      [](std::uint64_t, std::span<const std::byte>) {});
  EXPECT_EQ(response.status, 200);
  EXPECT_EQ(moved.get(), 100'000u);
}

TEST(HttpChannel, PartsAreHandedOnAndAdded) {
  const HttpServer server([](const HttpServer::Request& request) {
    return HttpServer::Answer("200 OK", request.body,
                              "Content-Type: multipart/mixed; boundary=b\r\n");
  });
  TZRWinInetHTTPChannel channel;
  std::string received;
  std::vector<std::string> parts;
  channel.OnProcessMIMEPart = [&](std::vector<TMultipartPosition>& positions) {
    for (std::size_t i = 0; i + 1 < positions.size(); ++i) {
      const std::size_t content = positions[i].ContentHeaderEnd + 1;
      parts.push_back(received.substr(content, positions[i + 1].BoundaryStart - content));
    }
    positions.clear();
  };
  const std::string one(100'000, '1'), two(100'000, '2');  // which arrive in pieces
  std::string body = "--b\r\n\r\n" + one;
  channel.OnSendMIMEPart = [&](HttpRequest& request) {
    body += "\r\n--b\r\n\r\n" + two + "\r\n--b--\r\n";
    request.body_size = body.size();
  };
  channel.Dispatch(
      {.url = server.Url(),
       .verb = "POST",
       .headers = {{"Content-Type", "multipart/mixed; boundary=b"}},
       .body_size = body.size(),
       .read_body =
           [&](std::uint64_t offset, std::span<std::byte> buffer) {
             std::memcpy(buffer.data(), body.data() + offset, buffer.size());
           }},
      [&](std::uint64_t offset, std::span<const std::byte> bytes) {
        received.resize(offset);
        received.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      },
      true);
  EXPECT_THAT(parts, ::testing::ElementsAre(one, two));
}

TEST(HttpChannel, TerminateEndsAnExchange) {
  TZRWinInetHTTPChannel channel;
  std::promise<void> ended;
  const HttpServer server([&](const HttpServer::Request&) {
    channel.Terminate();
    ended.get_future().wait();
    return HttpServer::Answer("200 OK", "too late");
  });
  EXPECT_THROW(Get(channel, server.Url()), EAbort);
  ended.set_value();
}

}  // namespace
}  // namespace station
