#include "host/startup.h"

#include <stdexcept>
#include <string>

#include "database/connection/db_statement.h"
#include "database/station_database.h"
#include "gtest/gtest.h"
#include "platform/rpc/service.h"
#include "tests/host/station_test.h"

namespace station {
namespace {

// Steps of this test among those of the station.
std::string events;
bool fail = false;

const StartupStep late{{.phase = StartupPhase::kWorkers,
                        .name = "Test late",
                        .initialize =
                            [](const StationOptions&) {
                              events += "late+ ";
                              if (fail) throw std::runtime_error("late fails");
                            },
                        .startup = [] { events += "late! "; },
                        .terminate =
                            [] {
                              events += "late- ";
                              throw std::runtime_error("late fails to stop");
                            }}};
const StartupStep early{{.phase = StartupPhase::kLibraries,
                         .name = "Test early",
                         .initialize = [](const StationOptions&) { events += "early+ "; },
                         .terminate = [] { events += "early- "; },
                         .in_disc_writing = true}};

class StartupTest : public StationTest {
 protected:
  StartupTest() {
    TerminateHandler();
    events.clear();
    fail = false;
  }
  const StationOptions options{.DBName = database.Name()};
};

TEST_F(StartupTest, StepsRunInTheirOrderAndBack) {
  InitializeHandler(options);
  InitializeHandler(options);
  StartupHandler();
  TerminateHandler();
  TerminateHandler();
  EXPECT_EQ(events, "early+ late+ late! late- early- ");
  EXPECT_TRUE(RegisteredServices().empty());
}

TEST_F(StartupTest, AFailedStartLeavesNothingBehindAndCanBeRepeated) {
  fail = true;
  EXPECT_THROW(InitializeHandler(options), std::runtime_error);
  EXPECT_EQ(events, "early+ late+ late- early- ");
  EXPECT_TRUE(RegisteredServices().empty());
  fail = false;
  InitializeHandler(options);
  EXPECT_FALSE(RegisteredServices().empty());
}

TEST_F(StartupTest, WritingADiscNeedsOnlySomeSteps) {
  InitializeHandler({.DBName = database.Name(), .disc_writing = true});
  EXPECT_EQ(events, "early+ ");
}

TEST_F(StartupTest, NoObjectOfADiscWaitsForTheDisk) {
  const auto is_durable = [&] {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    DbStatement query(connection, "SELECT MON$FORCED_WRITES FROM MON$DATABASE");
    query.Open();
    return query.Fetch() && query[0].AsInteger() == 1;
  };
  FirebirdAttachment::SetDurable(database.Login(), true);
  InitializeHandler({.DBName = database.Name(), .disc_writing = true});
  EXPECT_FALSE(is_durable());
  TerminateHandler();
  EXPECT_TRUE(is_durable());
}

TEST_F(StartupTest, ADatabaseOfAnotherVersionFailsTheStart) {
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    DbStatement(connection, "COMMENT ON DATABASE IS 'another'").Execute();
  }
  EXPECT_THROW(InitializeHandler(options), std::runtime_error);
  EXPECT_TRUE(UpdateStationDatabase(database.Login()));
  InitializeHandler(options);
}

TEST_F(StartupTest, AMissingDatabaseFailsTheStart) {
  EXPECT_ANY_THROW(InitializeHandler({.DBName = "/no/such/database.fdb"}));
}

}  // namespace
}  // namespace station
