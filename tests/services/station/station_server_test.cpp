// A station without a front end, as others reach it.

#include <gmock/gmock.h>

#include <csignal>
#include <cstdio>

#include "contract/login.h"
#include "contract/object_storage_service.h"
#include "contract/priority.h"
#include "foundation/process.h"
#include "host/config_viewer.h"
#include "host/exceptions.h"
#include "host/server_connection.h"
#include "tests/host/station_test.h"

namespace station {
namespace {

constexpr const char* kKey = "{6A2B1C0D-1111-4222-8333-444455556666}";

using StationServerTest = StationTest;

// A process with a registry of its own.
class StationServer {
 public:
  explicit StationServer(const std::string& database) {
    WriteWholeFile(registry_ / "user.reg",
                   "Windows Registry Editor Version 5.00\n\n"
                   "[HKEY_CURRENT_USER\\SOFTWARE\\Tolvane\\PACS\\Tessarondel Viewer]\n"
                   "\"Trusted ClientID\"=\"" +
                       std::string(kKey) + "\"\n");
    const std::string program = GetProcessModuleFileName().parent_path() / "station_server";
    output_ = popen(("echo $$; STATION_REGISTRY=" + registry_.Path().string() + " exec " + program +
                     " " + database + " 0")
                        .c_str(),
                    "r");
    if (std::fscanf(output_, "%d %d", &process_, &port_) != 2) port_ = 0;
  }
  ~StationServer() {
    if (output_) End();
  }

  std::string Address() const { return "127.0.0.1:" + std::to_string(port_); }
  int End() {
    kill(process_, SIGTERM);
    return pclose(std::exchange(output_, nullptr));
  }

 private:
  const TempFolder registry_;
  FILE* output_;
  int process_ = 0, port_ = 0;
};

TEST_F(StationServerTest, AnswersThoseWhoLogInAndStationsThatHaveItsKey) {
  const TestDatabase served;
  StationServer server(served.Name());
  TZRServerConnectionImpl connection(server.Address());
  CoPriorityService priorities(connection);
  CoObjectStorageService storage(connection);
  EXPECT_THROW(priorities.GetPriorities(), EZRSessionNotFound);

  // The key opens what stations ask of each other, and nothing else.
  connection.SetClientID(Guid::FromText(ViewerConfiguration().TrustedClientID.GetValue()).value());
  EXPECT_THROW(storage.ReplicateObject({}, "", "A", "B"), EZRSessionNotFound);
  connection.SetClientID(Guid::FromText(kKey).value());
  EXPECT_EQ(storage.ReplicateObject({}, "", "A", "B").StoreStatus, TStoreStatus::ssError);
  EXPECT_THROW(priorities.GetPriorities(), EZRSessionNotFound);

  bool existing, locked_out, deactivated, expired;
  const std::string session = CoLogin(connection)
                                  .Login(TestDatabase::kAdministrator, TestDatabase::kPassword,
                                         true, existing, locked_out, "PC", deactivated, expired);
  connection.SetClientID(Guid::FromText(session).value());
  EXPECT_FALSE(priorities.GetPriorities().empty());
  EXPECT_EQ(server.End(), 0);
}

}  // namespace
}  // namespace station
