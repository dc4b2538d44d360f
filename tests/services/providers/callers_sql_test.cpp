// SQL that users bring along: it takes the station from nobody, and tells no secrets.

#include <gmock/gmock.h>

#include <chrono>

#include "data/access/provider_messages.h"
#include "database/callers.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using testing::AllOf;
using testing::Each;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// Five copies of a system table are joined without a condition, so the work grows with the fifth
// power of its rows: 100 rows would already give 10,000,000,000 combinations. COUNT(*) folds them
// into one small row, so a limit on time has to end the query and not the one on size.
constexpr const char* kEndless =
    "SELECT COUNT(*) FROM RDB$FIELDS A, RDB$FIELDS B, RDB$FIELDS C, RDB$FIELDS D, RDB$FIELDS E";

// The helpers send SQL text over a user's connection: Ask and AskModalities read rows, Run changes
// them. What the server throws passes through them unchanged, and Refusal turns it into text the
// tests can compare. Number and Execute take no connection of a user, so the tests prepare and
// check the stored rows with them.
class CallersSqlTest : public ServiceTest {
 protected:
  // The batch holds a single request, so front() is its answer.
  static RowSet Ask(const ServiceConnection& user, const std::string& service,
                    const std::string& list, const std::string& sql) {
    return RemoteProviders(user, service)
        .DirectGetDataSetsRecords({{.ProviderName = list, .CommandText = sql}})
        .front()
        .Records;
  }
  static RowSet AskModalities(const ServiceConnection& user, const std::string& sql) {
    return Ask(user, "AdminProviderService", "ModalityValuesProvider", sql);
  }
  // The result holds the parameters that come back from the statement, such as the output of a
  // procedure.
  static std::vector<DbParam> Run(const ServiceConnection& user, const std::string& sql,
                                  const std::vector<DbParam>& params = {}) {
    return RemoteProviders(user, "ConfigProviderService")
        .DirectAS_Execute("RunProvider", sql, params);
  }
  // An empty string means that the call went through, so an exception with an empty text would
  // count as success. What isn't a std::exception leaves the helper and fails the test.
  template <class Call>
  static std::string Refusal(Call&& call) {
    try {
      call();
      return {};
    } catch (const std::exception& refusal) {
      return refusal.what();
    }
  }
};

TEST_F(CallersSqlTest, EndlessQueriesOfOneUserLeaveRoomForOthers) {
  // As at any station, but with less time.
  ReleaseCallersDBPool();
  // The short time limit lets the endless queries end within the test, while the pool keeps as
  // many connections as kMostCallersQueries allows.
  UseCallersDBPool({.login = database.Login(),
                    .max_connections = kMostCallersQueries,
                    .command_timeout = std::chrono::seconds(3)});
  AddUser("smith");
  std::vector<ServiceConnection> admins;
  // Each thread gets a connection of its own, but all twenty belong to the same user.
  for (int i = 0; i < 20; ++i) admins.push_back(LogIn("admin"));
  const ServiceConnection smith = LogIn("smith");
  // If the thread never got to its query, this text would remain and fail the last check.
  std::string refusal = "not asked";
  // The thread uses refusal and smith by reference. It is declared after both, so it is joined
  // before they go, even if the test ends early.
  std::jthread other([&] {
    // After one second the endless queries should be under way, and their limit of three seconds
    // has not yet passed.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    refusal = Refusal([&] { AskModalities(smith, "SELECT FIRST 1 * FROM MODALITYVALUES"); });
  });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_THAT(AtOnce(20, [&](int i) { AskModalities(admins[i], kEndless); }), SizeIs(20));
  // One after the other, twenty queries of 3 seconds would take 60. To stay below 20 seconds they
  // have to overlap or be turned away early.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
  // Only after the join may refusal be read, as the thread writes it without a lock.
  other.join();
  EXPECT_EQ(refusal, "");
}

TEST_F(CallersSqlTest, QuickQueriesWaitForEachOther) {
  std::vector<ServiceConnection> admins;
  for (int i = 0; i < 10; ++i) admins.push_back(LogIn("admin"));
  AskModalities(admins[0], "SELECT FIRST 1 * FROM MODALITYVALUES");  // opens the connections
  // Ten threads ask five times each, and none of the 50 queries may fail for want of a connection,
  // although they all come from one user.
  const auto failures = AtOnce(10, [&](int i) {
    for (int query = 0; query < 5; ++query) {
      AskModalities(admins[i], "SELECT FIRST 1 * FROM MODALITYVALUES");
    }
  });
  EXPECT_THAT(failures, IsEmpty());
}

TEST_F(CallersSqlTest, AnswersHaveALimit) {
  // Here many rows of ordinary size add up until the whole answer passes the limit.
  EXPECT_THAT(Refusal([&] {
                AskModalities(LogIn("admin"), "SELECT A.*, B.* FROM RDB$FIELDS A, RDB$FIELDS B");
              }),
              HasSubstr("100 MB"));
  // Here one row holds one huge value: 15000 pieces of 8000 characters make 120,000,000, without
  // the separators. The join only supplies enough rows for FIRST 15000.
  EXPECT_THAT(Refusal([&] {
                AskModalities(LogIn("admin"),
                              "SELECT LIST(LPAD('x', 8000, 'x')) AS X FROM (SELECT"
                              " FIRST 15000 1 AS N FROM RDB$FIELDS A, RDB$FIELDS B)");
              }),
              HasSubstr("too long"));
}

// In place of the lists whose clients have queries of their own.
TEST_F(CallersSqlTest, OnlyAdministratorsOfAllBringQueriesForTheListsOfAdministrators) {
  AddUser("smith");
  // This makes smith an administrator of a lesser kind, so the refusal below comes from the one
  // right still missing. It precedes his login, so his session starts with these rights.
  Execute("UPDATE ROLELIST SET ISADMIN = 'Y', CANRESOLVECONFLICTS = 'Y' WHERE ROLENAME = 'smith'");
  const ServiceConnection admin = LogIn("admin");
  const ServiceConnection smith = LogIn("smith");
  const std::pair<const char*, const char*> lists[] = {
      {"ConfigProviderService", "ConfigProvider"},
      {"ConfigProviderService", "RunProvider"},
      {"ConflictProviderService", "ConflictingPatientProvider"},
      {"ConflictProviderService", "OldConflictingPatientProvider"},
      {"DicomServiceProviderService", "UserFacilityMapFilteredServiceListProvider"},
      {"SendServiceProviderService", "SendServiceListDisplayProvider"},
      {"MPPSServiceProviderService", "MPPSTransmitQueueProvider"},
      {"MPPSServiceProviderService", "MPPSServiceProvider"},
      {"QuennicProviderService", "CDStreamerStudyProvider"},
      {"QuennicProviderService", "GetAccessionNumberProvider"},
      {"QueryServiceProviderService", "RequestListDisplayProvider"},
      {"QueryServiceProviderService", "QueryServiceListDisplayProvider"},
      {"StorageCommitmentServiceProviderService", "StorageCommitmentListProvider"},
      {"StorageCommitmentServiceProviderService", "StorageCommitmentServiceProvider"},
      {"StorageCommitmentServiceProviderService", "StorageCommitStudyQueueDisplayProvider"},
      {"ZRDicomViewerDBProviderService", "SRObjectsProvider"}};
  for (const auto& [service, list] : lists) {
    SCOPED_TRACE(list);
    const RowSet users = Ask(admin, service, list, "SELECT USERNAME, USERPASSWORD FROM USERLIST");
    // The next line reads the first row, so an empty answer has to end the test here.
    ASSERT_FALSE(users.rows.empty());
    // The query itself is allowed, but the password column arrives as null.
    EXPECT_TRUE(users.rows[0].IsNull("USERPASSWORD"));
    // This query touches no table of the station, so the refusal is due to the user and not to the
    // SQL.
    EXPECT_THAT(Refusal([&] { Ask(smith, service, list, "SELECT 1 AS N FROM RDB$DATABASE"); }),
                HasSubstr("ISSYSWIDEADMIN"));
  }
}

TEST_F(CallersSqlTest, RoutinesServeCallersUnlessTheyReadSecrets) {
  const ServiceConnection admin = LogIn("admin");
  // Both calls share one Refusal, so the first one that throws would show its message here.
  EXPECT_EQ(Refusal([&] {
              AskModalities(admin, "SELECT SYSTEM_SETTING('Item', 5) AS N FROM RDB$DATABASE");
              AskModalities(admin, "SELECT * FROM FIND_ALL_OBJECTS('1.2.3', 'admin')");
            }),
            "");
  EXPECT_THAT(
      Refusal([&] { AskModalities(admin, "SELECT TEXT_SETTING('Item') AS T FROM RDB$DATABASE"); }),
      HasSubstr("no permission"));
}

TEST_F(CallersSqlTest, AdministratorsOfAllChangeRowsAndLeaveATrace) {
  const ServiceConnection admin = LogIn("admin");
  Run(admin, "INSERT INTO NAMEPREFIX VALUES (:PREFIX)", {{"PREFIX", "Sir"}});
  // The leading blank and the small letters check that the kind of statement is still recognised.
  Run(admin, " update NAMEPREFIX set PREFIX = 'Dame' where PREFIX = 'Sir'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NAMEPREFIX WHERE PREFIX = 'Dame'"), 1);
  // The log entry starts without the blank, and the literal 'Dame' must not appear in it, since
  // values can be private.
  EXPECT_EQ(
      Number("SELECT COUNT(*) FROM SYSTEMLOG WHERE USERNAME = 'admin'"
             " AND LOGENTRY STARTING WITH 'update NAMEPREFIX' AND LOGENTRY NOT LIKE '%Dame%'"),
      1);
  const auto outputs = Run(admin, "EXECUTE PROCEDURE GEN_PALETTEID");
  ASSERT_THAT(outputs, SizeIs(1));
  EXPECT_EQ(outputs[0].name, "RESULT");

  // These range from changes to the schema, users and rights to several statements in one text,
  // quoted names, the users' table reached directly or as LISTS_USERLIST, and secrets read inside
  // an INSERT. Any message will do, as they need not be refused for the same reason.
  for (const char* sql :
       {"DROP TABLE NAMEPREFIX", "CREATE USER EVE PASSWORD 'x'", "GRANT ALL ON USERLIST TO PUBLIC",
        "EXECUTE BLOCK AS BEGIN DELETE FROM NAMEPREFIX; END", "MERGE INTO NAMEPREFIX",
        "DELETE FROM NAMEPREFIX; DELETE FROM NAMESUFFIX", "DELETE FROM MON$ATTACHMENTS",
        "DELETE FROM \"USERLIST\"", "UPDATE USERLIST SET ROLEID = 1",
        "UPDATE LISTS_USERLIST SET ROLEID = 1",
        "INSERT INTO NAMEPREFIX SELECT USERPASSWORD FROM USERLIST",
        "INSERT INTO NAMEPREFIX VALUES (TEXT_SETTING('SmtpClient Password'))",
        "EXECUTE PROCEDURE SESSION_VERIFY('x')",
        "EXECUTE PROCEDURE MOVE_ROWS('NAMEPREFIX', 'PREFIX', 'Dame', 'Eve')"}) {
    EXPECT_NE(Refusal([&] { Run(admin, sql); }), "") << sql;
  }
  // The three entries are the INSERT, the update and GEN_PALETTEID, so the refused statements have
  // left none.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SYSTEMLOG WHERE USERNAME = 'admin'"), 3);
  // The row is still there under its old name, so neither a DELETE nor MOVE_ROWS took effect
  // before its refusal.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NAMEPREFIX WHERE PREFIX = 'Dame'"), 1);
}

}  // namespace
}  // namespace station
