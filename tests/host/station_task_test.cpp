#include "host/station_task.h"

#include <atomic>
#include <future>
#include <stdexcept>
#include <thread>

#include "contract/login.h"
#include "database/connection/pools.h"
#include "foundation/exceptions.h"
#include "host/channels/http_channel.h"
#include "host/server_connection.h"
#include "platform/stream_socket.h"
#include "tests/host/station_test.h"
#include "tests/support/eventually.h"
#include "tests/support/http_server.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using namespace std::chrono_literals;

// One task that fails, one that has more to do, and one that gets stuck.
std::atomic<int> failures = 0;
std::atomic<int> steps = 0;
std::atomic<bool> hold = false;
std::atomic<bool> held = false;

const StationTask failing{"Test failing", &TConfigSystem::WorklistTaskRefreshInterval,
                          [](const ServiceConnection&) -> bool {
                            if (!hold) return true;
                            ++failures;
                            throw std::runtime_error("the task fails");
                          },
                          4ms};
const StationTask busy{"Test busy", &TConfigSystem::WorklistTaskRefreshInterval,
                       [](const ServiceConnection&) { return ++steps % 1000 == 0; }, 4ms};
const StationTask stuck{"Test stuck", &TConfigSystem::WorklistTaskRefreshInterval,
                        [](const ServiceConnection&) {
                          held = hold.load();
                          while (hold) std::this_thread::sleep_for(1ms);
                          return true;
                        },
                        4ms};

class StationTaskTest : public StationTest {};

TEST_F(StationTaskTest, TasksRepeatWhateverOthersDoUntilTheStationStops) {
  hold = true;
  EXPECT_TRUE(Eventually([] { return held.load(); }));
  const int failures_before = failures;
  EXPECT_TRUE(Eventually([&] { return failures > failures_before + 2; }));
  EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()), "SELECT LOGENTRY FROM SYSTEMLOG"),
            "the task fails");
  EXPECT_TRUE(Eventually([] { return steps > 2000; }));
  hold = false;

  TerminateHandler();
  const int steps_then = steps;
  std::this_thread::sleep_for(50ms);
  EXPECT_EQ(steps, steps_then);

  // What is asked for before the tasks begin is done, too.
  EXPECT_TRUE(IsStationStopping());
  InitializeHandler({.DBName = database.Name()});
  EXPECT_FALSE(IsStationStopping());
}

TEST_F(StationTaskTest, TransfersInTheBackgroundDontKeepTheStationFromStopping) {
  std::promise<void> asked, over;
  const HttpServer server([&](const HttpServer::Request&) {
    asked.set_value();
    over.get_future().wait();
    return std::string();
  });
  auto transfer = std::async(std::launch::async, [&] {
    TZRWinInetHTTPChannel channel;
    channel.Priority = TZRNetworkTransferPriority::ZRTransferPriorityBackgroundHigh;
    channel.Dispatch(
        {.url = server.Url()}, [](std::uint64_t, std::span<const std::byte>) {},
        /*abort_on_error=*/false);
  });
  asked.get_future().wait();
  TerminateHandler();
  EXPECT_THROW(transfer.get(), ETransferTerminated);
  over.set_value();
}

// Nor does another station that hangs, whether it has taken the request or not.
TEST_F(StationTaskTest, CallsOfOtherStationsDontKeepTheStationFromStopping) {
  SocketListener listener = SocketListener::OnTCP(0, false);
  const auto call = [url = "127.0.0.1:" + std::to_string(listener.Port())] {
    CoLogin(TZRServerConnectionImpl(url)).KeepAlive(std::string(64 << 20, 'x'));
  };
  auto first = std::async(std::launch::async, call);
  StreamSocket taken = listener.Accept();
  LocalBuffer request;
  taken.ReadMessage(request);
  auto second = std::async(std::launch::async, call);
  const StreamSocket waiting = listener.Accept();
  TerminateHandler();
  EXPECT_THROW(first.get(), ETransferTerminated);
  EXPECT_THROW(second.get(), ETransferTerminated);
}

}  // namespace
}  // namespace station
