#include "contract/server_info_service.h"

#include <fstream>

#include "foundation/dates.h"
#include "foundation/singleton_logger.h"
#include "gmock/gmock.h"
#include "platform/rpc/exceptions.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using ::testing::ContainsRegex;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::StartsWith;
using ::testing::ThrowsMessage;

class ServerInfoServiceTest : public ServiceTest {
 protected:
  CoServerInfoService service{LogIn(TestDatabase::kAdministrator)};
};

TEST_F(ServerInfoServiceTest, TellsWhoItIs) {
  std::string guid;
  service.GetServerIDInfo(guid);
  EXPECT_EQ(guid, service.GetServerGUID());
  EXPECT_EQ(guid.size(), 38u);
  EXPECT_NEAR(service.GetCurServerTime(), Now(), 1.0 / 24 / 60);
  EXPECT_THAT(service.GetServerVersion(),
              ContainsRegex("^[0-9]+\\.[0-9]+\\.[0-9]+\\.[0-9]+\\(.+\\)$"));
}

TEST_F(ServerInfoServiceTest, TellsTheReleasesOfTheDatabase) {
  EXPECT_THAT(service.GetServerDatabaseVersion(), HasSubstr(" TESS0 DB:M4:1 DBUP:"));
  Execute("DELETE FROM TESSRELEASE");
  Execute("INSERT INTO TESSRELEASE VALUES ('MAJOR3', 7, '2020-01-01')");
  EXPECT_EQ(service.GetServerDatabaseVersion(), "Unknown");
  Execute("INSERT INTO TESSRELEASE VALUES ('MAJOR5', 3, NULL)");
  Execute("INSERT INTO TESSRELEASE VALUES ('MAJOR4', 12, NULL)");
  EXPECT_EQ(service.GetServerDatabaseVersion(), service.GetServerVersion() + " TESS0 DB:M4:12M5:3");
  for (int i = 0; i < 10; ++i) {
    Execute("INSERT INTO TESSRELEASE VALUES ('MAJOR6" + std::to_string(i) + "', 1, NULL)");
  }
  EXPECT_THAT(service.GetServerDatabaseVersion(), EndsWith("M68:1"));
}

TEST_F(ServerInfoServiceTest, CountsTheFaultsItIsAskedFor) {
  std::string text;
  EXPECT_EQ(service.GetServerException(-3, text), 0);
  EXPECT_EQ(text, "Exception counter manual reset.");
  EXPECT_THAT([&] { service.GenerateServerException("x"); },
              ThrowsMessage<EROException>(HasSubstr("Exception Within a RemObjects Method #1- x")));
  EXPECT_EQ(service.GetServerException(-1, text), -1);
  EXPECT_EQ(text, "No exception count available. Exception handling code is not enabled. ");
}

TEST_F(ServerInfoServiceTest, AdministratorsReadTheEndOfTheLog) {
  const TempFolder folder;
  const std::filesystem::path log = folder.Path() / "Station.log";
  {
    std::ofstream lines(log);
    for (int i = 0; i < 10000; ++i) lines << "line " << i << " " << std::string(100, 'x') << "\r\n";
  }
  InitializeLogging();
  TZRSingletonLogger::GetInstance().SetFileName(log);
  std::string data;
  service.GetServerLoggingData(100, data);
  EXPECT_THAT(data, StartsWith("line "));
  EXPECT_THAT(data, EndsWith("~"));
  EXPECT_NEAR(data.size(), 12500, 200);
  service.GetServerLoggingData(1000000, data);
  EXPECT_THAT(data, HasSubstr("line 0 "));

  AddUser("smith");
  EXPECT_THROW(CoServerInfoService(LogIn("smith")).GetServerLoggingData(1, data), EROException);
  FinalizeLogging();
}

}  // namespace
}  // namespace station
