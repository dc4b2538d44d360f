#include <gtest/gtest.h>

#include <barrier>
#include <ctime>
#include <set>
#include <thread>

#include "database/connection/db_statement.h"
#include "database/connection/pools.h"
#include "tests/support/database_name.h"
#include "tests/support/eventually.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using namespace std::chrono_literals;

class DbPoolTest : public testing::Test {
 protected:
  DbPoolTest() { FirebirdAttachment::Create(Options().login); }

  std::filesystem::path File() const { return folder_ / "test.fdb"; }

  DbPoolOptions Options() const {
    return {
        .login = {.database = DatabaseName(File())}, .max_connections = 4, .retry_timeout = 1min};
  }

  static int Attachments(DbConnection& connection) {
    DbStatement count(connection, "SELECT COUNT(*) FROM MON$ATTACHMENTS WHERE MON$SYSTEM_FLAG = 0");
    count.Open();
    count.Fetch();
    return count[0].AsInteger();
  }

  // As a restarted server does.
  void CutConnections() const {
    FirebirdAttachment administrator(Options().login);
    FirebirdTransaction transaction(administrator);
    transaction.Execute(
        "DELETE FROM MON$ATTACHMENTS WHERE MON$ATTACHMENT_ID <> CURRENT_CONNECTION");
    transaction.Commit();
  }

 private:
  const TempFolder folder_;
};

TEST_F(DbPoolTest, ConnectionsAreLentToOneCallerAtATimeUpToTheLimit) {
  constexpr int kThreads = 16;
  TZRADODBPool ado;
  TZRDBPool ib;
  for (DbPool* pool : {static_cast<DbPool*>(&ado), static_cast<DbPool*>(&ib)}) {
    pool->Init(Options());
    std::array<std::atomic<int>, 5> users{};
    std::atomic<int> failures = 0;
    {
      std::vector<std::jthread> threads;
      for (int t = 0; t < kThreads; ++t) {
        threads.emplace_back([&] {
          for (int i = 0; i < 200; ++i) {
            DbConnection* connection = pool->GetConnection();
            if (!connection || ++users[connection->Tag()] != 1) ++failures;
            if (!connection) continue;
            DbStatement one(*connection, "SELECT 1 FROM RDB$DATABASE");
            one.Open();
            if (!one.Fetch()) ++failures;
            one.Close();
            --users[connection->Tag()];
            pool->DropConnection(connection);
          }
        });
      }
    }
    EXPECT_EQ(failures, 0);
    // One that nobody waits for any more may still be opening.
    EXPECT_TRUE(Eventually([&] { return pool->CountConnections().lent == 0; }));
    DbConnection* connection = pool->GetConnection();
    EXPECT_LE(Attachments(*connection), 4 + (pool == &ib ? 4 : 0));
    pool->DropConnection(connection);
  }
}

TEST_F(DbPoolTest, ACallerWithoutConnectionGetsNoneInTimeOrTheFirstReturned) {
  DbPoolOptions options = Options();
  options.max_connections = 1;
  TZRADODBPool pool;
  pool.Init(options);
  options.retry_timeout = 50ms;
  TZRADODBPool impatient;
  impatient.Init(options);
  const LentConnection all(impatient.GetConnection(), {&impatient});
  ASSERT_TRUE(all);
  EXPECT_EQ(impatient.GetConnection(), nullptr);

  DbConnection* only = pool.GetConnection();
  ASSERT_TRUE(only);
  std::jthread returning([&] {
    std::this_thread::sleep_for(50ms);
    pool.DropConnection(only);
  });
  DbConnection* second = pool.GetConnection();
  EXPECT_EQ(second, only);
  pool.DropConnection(second);
  EXPECT_THROW(pool.DropConnection(nullptr), EZRADODBException);
}

TEST_F(DbPoolTest, ShortCallsWaitForEachOtherAndNobodyForLongOnes) {
  DbPoolOptions options = Options();
  options.usual_connections = 1;
  TZRADODBPool pool;
  pool.Init(options);
  DbConnection* usual = pool.GetConnection();
  std::jthread returning([&] {
    std::this_thread::sleep_for(50ms);
    pool.DropConnection(usual);
  });
  const LentConnection next(pool.GetConnection(), {&pool});
  EXPECT_EQ(next.get(), usual);
  const LentConnection added(pool.GetConnection(), {&pool});
  EXPECT_TRUE(added);
}

TEST_F(DbPoolTest, WhoeverWaitsComesBeforeAThreadThatCallsAgainAtOnce) {
  DbPoolOptions options = Options();
  options.max_connections = 1;
  TZRADODBPool pool;
  pool.Init(options);
  int in_turn = 0;  // a busy machine may wake a thread too late
  for (int i = 0; i < 10; ++i) {
    LentConnection again(pool.GetConnection(), {&pool});
    std::atomic<bool> served = false;
    const std::jthread waiting([&] {
      const LentConnection connection(pool.GetConnection(), {&pool});
      served = true;
    });
    std::this_thread::sleep_for(20ms);
    again.reset();
    again.reset(pool.GetConnection());
    in_turn += served;
    again.reset();
  }
  EXPECT_GT(in_turn, 5);
}

// Two hundred callers may all hold a connection while they wait for what the station does for them.
TEST_F(DbPoolTest, TheStationGetsAConnectionWhenCallersHaveAllOfTheirs) {
  DbPoolOptions options = Options();
  options.max_connections = 1;
  options.retry_timeout = 50ms;
  TZRADODBPool ado;
  TZRDBPool ib;
  for (DbPool* pool : {static_cast<DbPool*>(&ado), static_cast<DbPool*>(&ib)}) {
    pool->Init(options);
    const LentConnection callers(pool->GetConnection(), {pool});
    ASSERT_TRUE(callers);
    // It may take longer to open than anybody waits.
    LentConnection stations(nullptr, {pool});
    EXPECT_TRUE(Eventually([&] {
      stations.reset(pool->GetConnection(DbPool::Borrower::Station));
      return stations != nullptr;
    }));
    EXPECT_EQ(pool->GetConnection(), nullptr);
  }
}

TEST_F(DbPoolTest, WhatACallerLeftOpenIsCommittedAndDetached) {
  TZRADODBPool pool;
  pool.Init(Options());
  DbConnection* connection = pool.GetConnection();
  DbStatement(*connection, "CREATE TABLE T (A INTEGER)").Execute();
  connection->BeginTrans();
  DbStatement(*connection, "INSERT INTO T VALUES (1)").Execute();
  DbStatement left_open(*connection, "SELECT A FROM T");
  left_open.Open();
  pool.DropConnection(connection);
  EXPECT_FALSE(left_open.IsOpen());
  left_open.SetConnection(nullptr);

  connection = pool.GetConnection();
  EXPECT_FALSE(connection->InTransaction());
  DbStatement count(*connection, "SELECT COUNT(*) FROM T");
  count.Open();
  count.Fetch();
  EXPECT_EQ(count[0].AsInteger(), 1);
  count.Close();
  pool.DropConnection(connection);
}

TEST_F(DbPoolTest, ACutConnectionFailsOneCallAndIsOpenedAnewForTheNext) {
  TZRADODBPool pool;
  pool.Init(Options());
  DbConnection* connection = pool.GetConnection();
  CutConnections();
  DbStatement one(*connection, "SELECT 1 FROM RDB$DATABASE");
  EXPECT_THROW(one.Open(), FirebirdError);
  pool.DropConnection(connection);
  EXPECT_EQ(pool.GetConnection(), connection);
  one.Open();
  EXPECT_TRUE(one.Fetch());
  one.Close();
  pool.DropConnection(connection);
}

// Programs that watch over the station ask several times a second whether the database is back.
TEST_F(DbPoolTest, AConnectionThatWasFoundDeadIsOpenedAnewForTheNext) {
  TZRADODBPool pool;
  pool.Init(Options());
  pool.DropConnection(pool.GetConnection());
  CutConnections();
  for (const bool expected : {false, true}) {
    const LentConnection connection(pool.GetConnection(), {&pool});
    EXPECT_EQ(connection->IsAlive(), expected);
  }
}

TEST_F(DbPoolTest, AConnectionThatWasCutWhileRowsWereReadIsOpenedAnewForTheNext) {
  TZRADODBPool pool;
  pool.Init(Options());
  const auto read = [&](bool is_cut) {
    const LentConnection connection = BorrowConnection(pool);
    DbStatement fields(*connection, "SELECT 1 FROM RDB$FIELDS, RDB$FIELDS B");
    fields.Open();
    if (is_cut) CutConnections();
    while (fields.Fetch()) continue;
  };
  EXPECT_THROW(read(true), FirebirdError);
  read(false);
}

TEST_F(DbPoolTest, RenewedConnectionsForgetWhatTheyPrepared) {
  TZRADODBPool pool;
  pool.Init(Options());
  std::set<std::string> attachments;
  for (int i = 0; i < 3; ++i) {
    const LentConnection connection = BorrowConnection(pool);
    DbStatement id(*connection, "SELECT CURRENT_CONNECTION FROM RDB$DATABASE");
    id.Open();
    id.Fetch();
    attachments.insert(id[0].AsString());
    if (i == 1) pool.RenewConnections();
  }
  EXPECT_EQ(attachments.size(), 2u);
}

TEST_F(DbPoolTest, OldConnectionsThatStayIdleAreClosed) {
  DbPoolOptions options = Options();
  options.active_timeout = options.close_timeout = 0ms;
  TZRADODBPool pool;
  pool.Init(options);
  DbConnection* lent = pool.GetConnection();
  pool.DropConnection(pool.GetConnection());
  for (int pass = 0; pass < 2; ++pass) {
    std::this_thread::sleep_for(2ms);
    pool.ClosePendingConnection();
  }
  EXPECT_EQ(pool.CountConnections().closed, 1);
  EXPECT_TRUE(lent->Connected());
  DbConnection* reopened = pool.GetConnection();
  EXPECT_TRUE(reopened->Connected());
  pool.DropConnection(reopened);
  pool.DropConnection(lent);
}

TEST_F(DbPoolTest, TheBackgroundThreadClosesIdleConnectionsAndSleepsBetweenItsPasses) {
  DbPoolOptions options = Options();
  options.active_timeout = options.close_timeout = 0ms;
  options.maintenance_interval = 20ms;
  TZRADODBPool pool;
  pool.Init(options);
  pool.StartConnectionCloseThread();
  EXPECT_TRUE(Eventually([&] { return pool.CountConnections().closed == 1; }));
  const std::clock_t start = std::clock();
  std::this_thread::sleep_for(300ms);
  EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC / 10);
}

TEST_F(DbPoolTest, AConnectionThatWasCutWhileIdleFailsNobody) {
  TZRADODBPool pool;
  pool.Init(Options());
  CutConnections();
  std::this_thread::sleep_for(1100ms);  // until then it is trusted
  const LentConnection connection = BorrowConnection(pool);
  DbStatement one(*connection, "SELECT 1 FROM RDB$DATABASE");
  one.Open();
  EXPECT_TRUE(one.Fetch());
}

TEST_F(DbPoolTest, BlockingWaitsForLentConnectionsAndRefusesNewCallers) {
  using Status = TZRBlockDBAccessOperationStatus;
  TZRDBPool pool;
  pool.Init(Options());
  DbConnection* lent = pool.GetConnection();
  pool.BlockDBAccess();
  EXPECT_EQ(pool.GetConnection(), nullptr);
  EXPECT_FALSE(pool.UnblockDBAccess());
  pool.DropConnection(lent);
  EXPECT_TRUE(Eventually([&] { return pool.GetBlockDBAccessStatus() == Status::bdbSuccess; }));
  EXPECT_EQ(pool.CountConnections().free, 0);
  EXPECT_TRUE(pool.UnblockDBAccess());
  DbConnection* again = pool.GetConnection();
  ASSERT_TRUE(again);
  pool.DropConnection(again);
}

// The file is gone, as while it is being replaced.
TEST_F(DbPoolTest, BlockingEndsAlsoWhileTheDatabaseCannotBeOpened) {
  using Status = TZRBlockDBAccessOperationStatus;
  TZRDBPool pool;
  DbPoolOptions options = Options();
  options.retry_timeout = 50ms;
  pool.Init(options);
  const std::filesystem::path aside = File().string() + ".old";
  std::filesystem::rename(File(), aside);
  pool.RenewConnections();
  EXPECT_EQ(pool.GetConnection(), nullptr);
  pool.BlockDBAccess();
  EXPECT_TRUE(Eventually([&] { return pool.GetBlockDBAccessStatus() == Status::bdbSuccess; }));
  std::filesystem::rename(aside, File());
  EXPECT_TRUE(pool.UnblockDBAccess());
  EXPECT_TRUE(Eventually([&] {
    DbConnection* again = pool.GetConnection();
    if (again) pool.DropConnection(again);
    return again != nullptr;
  }));
}

TEST_F(DbPoolTest, NobodyWaitsForALostDatabaseWhenTheStationIsClosed) {
  TZRDBPool pool;
  DbPoolOptions options = Options();
  options.retry_timeout = 1h;
  pool.Init(options);
  std::filesystem::rename(File(), File().string() + ".old");
  pool.RenewConnections();
  GiveUpLostDatabase();
  EXPECT_EQ(pool.GetConnection(), nullptr);
}

// The station is closed in the end, also while callers still work. They get no other connection.
TEST_F(DbPoolTest, ALentConnectionOutlivesTheStation) {
  GetADODBPool()->Init(Options());
  const LentConnection lent = BorrowConnection(*GetADODBPool());
  ReleaseADODBPool();
  DbStatement one(*lent, "SELECT 1 FROM RDB$DATABASE");
  one.Open();
  EXPECT_TRUE(one.Fetch());
  EXPECT_THROW(BorrowConnection(*GetADODBPool()), EZRADODBException);
  ReleaseADODBPool();
}

TEST_F(DbPoolTest, AMissingDatabaseShowsAtOnce) {
  DbPoolOptions options = Options();
  options.login.database = "/nonexistent/station.fdb";
  TZRADODBPool pool;
  EXPECT_THROW(pool.Init(options), FirebirdError);
  EXPECT_FALSE(pool.IsInitialized());
}

}  // namespace
}  // namespace station
