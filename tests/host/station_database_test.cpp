#include "host/db/station_database.h"

#include <gtest/gtest.h>

#include "host/db/queries.h"
#include "host/password_form.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

class StationDatabaseTest : public testing::Test {
 protected:
  StationDatabaseTest() : connection_({.login = database_.Login()}) { connection_.Open(); }

  void Run(const std::string& sql) { DbStatement(connection_, sql).Execute(BoundSql{sql, {}}); }

  std::string Value(const std::string& sql) {
    DbStatement query(connection_);
    query.Open(BoundSql{sql, {}});
    return query.Fetch() ? query[0].AsString() : "no row";
  }

  TestDatabase database_;
  DbConnection connection_;
};

TEST_F(StationDatabaseTest, AnOlderDatabaseIsBroughtUpToDateAndKeepsItsRows) {
  Run("INSERT INTO PRIORITY (PRIORITYNAME, PRIORITYVALUE) VALUES ('kept', 77)");
  Run("DELETE FROM ROLELIST WHERE ROLENAME = 'TECHNOLOGIST'");
  const std::string roles = Value("SELECT COUNT(*) FROM ROLELIST");
  // As it was before some columns, tables, keys and procedures came, and with an older procedure.
  Run("DROP PROCEDURE SESSION_CLEANUP");
  Run("ALTER TABLE SESSIONS DROP EMERGENCYACCESS");
  Run("CREATE OR ALTER PROCEDURE SESSION_LOGOUT (OLDNAME INTEGER) AS BEGIN END");
  Run("ALTER TABLE GROUPLIST DROP CONSTRAINT U_GROUPLIST_GROUPNAME");
  Run("COMMENT ON DATABASE IS 'older'");
  connection_.Close();

  EXPECT_TRUE(UpdateStationDatabase(database_.Login()));
  EXPECT_FALSE(UpdateStationDatabase(database_.Login()));
  connection_.Open();
  EXPECT_EQ(Value("SELECT COUNT(*) FROM PRIORITY WHERE PRIORITYNAME = 'kept'"), "1");
  EXPECT_EQ(Value("SELECT COUNT(*) FROM ROLELIST"), roles);
  EXPECT_EQ(Value("SELECT COUNT(EMERGENCYACCESS) FROM SESSIONS"), "0");
  TADOStoredProc(connection_, "SESSION_LOGOUT").Execute({{"GUID", "none"}});
}

TEST_F(StationDatabaseTest, ANewStationNeedsAPasswordAndLeavesNoHalfDatabase) {
  const FirebirdLogin login{.database = database_.Name() + ".second"};
  EXPECT_THROW(CreateStationDatabase(login, {"admin", ""}), std::invalid_argument);
  EXPECT_FALSE(std::filesystem::exists(login.database));
}

TEST_F(StationDatabaseTest, IndexStatisticsCanBeRenewedAnyTime) {
  TADOStoredProc(connection_, "UPDATEDBSTATISTICS").Execute();
}

TEST_F(StationDatabaseTest, AProcedureWithoutBodySaysItsName) {
  const std::string name = Value(
      "SELECT FIRST 1 TRIM(RDB$PROCEDURE_NAME) FROM RDB$PROCEDURES"
      " WHERE RDB$PROCEDURE_SOURCE CONTAINING 'NOT_WRITTEN' AND RDB$PROCEDURE_INPUTS = 0");
  if (name == "no row") GTEST_SKIP() << "All procedures are written";
  try {
    TADOStoredProc(connection_, name).Execute();
    FAIL() << name;
  } catch (const FirebirdError& error) {
    EXPECT_NE(std::string(error.what()).find(name), std::string::npos) << error.what();
  }
}

// Services tell their callers what is wrong by these texts.
TEST_F(StationDatabaseTest, ASecondOfTheSameNameIsCalledADuplicate) {
  const struct {
    std::string insert;
    std::string text;
  } cases[] = {
      {"INSERT INTO FEESCHEDULES (FEESCHEDULENAME) VALUES ('A')",
       "DUPLICATE FACILITY FEE SCHEDULE"},
  };
  for (const auto& [insert, text] : cases) {
    Run(insert);
    try {
      Run(insert);
      ADD_FAILURE() << insert;
    } catch (const FirebirdError& error) {
      EXPECT_NE(std::string(error.what()).find(text), std::string::npos) << error.what();
    }
  }
}

// The station runs a procedure in a read-only transaction until the database refuses a change. A
// procedure that catches every error would catch that refusal, and lose the change.
TEST_F(StationDatabaseTest, NoRoutineCatchesEveryError) {
  EXPECT_EQ(Value("SELECT LIST(RDB$PROCEDURE_NAME) FROM RDB$PROCEDURES"
                  " WHERE RDB$PROCEDURE_SOURCE CONTAINING 'WHEN ANY'"),
            "");
}

class SessionTest : public StationDatabaseTest {
 protected:
  // Logs in as the login service does, and answers the flags that are set; or the session.
  std::string Login(const std::string& password, bool kick_off = false) {
    const PasswordForm form =
        MakePasswordForm(password, Value("SELECT ACCOUNTNOTE FROM USERLIST WHERE USERID = 1"));
    TADOStoredProc login(connection_, "SESSION_LOGIN_EX_NEW");
    login.Execute({{"USERNAME", TestDatabase::kAdministrator},
                   {"USERPASSWORD", form.current},
                   {"USERPASSWORDOLD", form.old},
                   {"KICKOFFEXISTING", kick_off},
                   {"CLIENTMACHINENAME", "room 1"},
                   {"USEADLOGIN", false},
                   {"IPADDRESS", "127.0.0.1"}});
    std::string flags;
    for (const char* flag : {"EXISTING", "LOCKOUT", "ACCOUNTDEACTIVATED", "PASSWORDEXPIRED"}) {
      if (login[flag].AsBoolean()) flags += std::string(flag) + " ";
    }
    session_ = login["GUID"].AsString();
    return flags + (session_.empty() ? "refused" : "in");
  }

  bool IsValid(const std::string& session) {
    TADOStoredProc verify(connection_, "SESSION_VERIFY");
    verify.Execute({{"GUID", session}});
    const bool valid = verify["RESULT"].AsString() == "Y";
    EXPECT_EQ(verify["USERNAME"].AsString(), valid ? TestDatabase::kAdministrator : "");
    return valid;
  }

  std::string session_;
};

TEST_F(SessionTest, LastsFromLoginToLogout) {
  ASSERT_EQ(Login(TestDatabase::kPassword), "in");
  EXPECT_EQ(session_.size(), 38u);
  EXPECT_TRUE(IsValid(session_));
  EXPECT_FALSE(IsValid("{00000000-0000-0000-0000-000000000000}"));
  TADOStoredProc(connection_, "SESSION_LOGOUT").Execute({{"GUID", session_}});
  EXPECT_FALSE(IsValid(session_));
}

TEST_F(SessionTest, EndsWithItsUsersAccount) {
  ASSERT_EQ(Login(TestDatabase::kPassword), "in");
  Run("UPDATE USERLIST SET STATUS = 'INACTIVE'");
  EXPECT_FALSE(IsValid(session_));
  EXPECT_EQ(Login(TestDatabase::kPassword), "ACCOUNTDEACTIVATED refused");
}

TEST_F(SessionTest, SilentSessionsAreCleanedUp) {
  for (const char* emergency : {"N", "Y"}) {
    ASSERT_EQ(Login(TestDatabase::kPassword), "in");
    Run("UPDATE SESSIONS SET EMERGENCYACCESS = '" + std::string(emergency) +
        "', LASTALIVE = '2024-01-10' WHERE GUID = '" + session_ + "'");
  }
  const auto clean_up = [&](const char* limit, const char* emergency_limit) {
    TADOStoredProc(connection_, "SESSION_CLEANUP")
        .Execute({{"TIMELIMIT", limit}, {"EATIMELIMIT", emergency_limit}});
    return Value("SELECT LIST(EMERGENCYACCESS) FROM SESSIONS");
  };
  EXPECT_EQ(clean_up("2024-01-09", "2024-01-09"), "N,Y");
  EXPECT_EQ(clean_up("2024-01-11", "2024-01-09"), "Y");
  EXPECT_EQ(clean_up("2024-01-09", "2024-01-11"), "");
}

TEST_F(SessionTest, WrongPasswordsLockTheAccountForAWhile) {
  for (int i = 0; i < 6; ++i) EXPECT_EQ(Login("wrong"), "refused");
  EXPECT_EQ(Login("wrong"), "LOCKOUT refused");
  EXPECT_EQ(Login(TestDatabase::kPassword), "LOCKOUT refused");
  Run("UPDATE USERLIST SET LASTLOGINFAILURE = DATEADD(-31 MINUTE TO LASTLOGINFAILURE)");
  EXPECT_EQ(Login(TestDatabase::kPassword), "in");
}

TEST_F(SessionTest, OldPasswordsExpireAndThenLock) {
  const struct {
    int days;
    const char* expected;
  } cases[] = {{89, "in"},
               {90, "PASSWORDEXPIRED in"},
               {119, "PASSWORDEXPIRED in"},
               {120, "LOCKOUT PASSWORDEXPIRED refused"}};
  for (const auto& [days, expected] : cases) {
    Run("UPDATE USERLIST SET PASSWORDTIMESTAMP = DATEADD(-" + std::to_string(days) +
        " DAY TO LOCALTIMESTAMP)");
    EXPECT_EQ(Login(TestDatabase::kPassword), expected) << days;
  }
  Run("UPDATE ROLELIST SET PASSWORDNEVEREXPIRE = 'Y'");
  EXPECT_EQ(Login(TestDatabase::kPassword), "in");
}

TEST_F(SessionTest, ASecondLoginNeedsTheRightOrEndsTheFirst) {
  Run("UPDATE ROLELIST SET ALLOWEDMULTIPLELOGIN = 'N'");
  ASSERT_EQ(Login(TestDatabase::kPassword), "in");
  const std::string first = session_;
  EXPECT_EQ(Login(TestDatabase::kPassword), "EXISTING refused");
  EXPECT_TRUE(IsValid(first));
  EXPECT_EQ(Login(TestDatabase::kPassword, true), "in");
  EXPECT_FALSE(IsValid(first));
}

}  // namespace
}  // namespace station
