#pragma once

#include <exception>
#include <string>

#include "database/connection/db_statement.h"
#include "foundation/dates.h"
#include "foundation/log.h"

namespace station {

// What the database is told of the changes that a connection makes, as long as this lasts. An empty
// text tells nothing.
class SessionContext {
 public:
  SessionContext(DbConnection& connection, const char* name, const std::string& value)
      : connection_(connection), name_(name) {
    if (!value.empty()) Set(value);
  }
  SessionContext(const SessionContext&) = delete;
  ~SessionContext() {
    if (!is_set_) return;
    try {
      Set(nullptr);
    } catch (const std::exception& failure) {
      LogMsgFmt("SessionContext - %s - Exception %s", name_, failure.what());
    }
  }

 private:
  void Set(const DbValue& value) {
    DbStatement set(connection_,
                    "SELECT RDB$SET_CONTEXT('USER_SESSION', CAST(:NAME AS VARCHAR(32)),"
                    " CAST(:TEXT AS VARCHAR(64))) FROM RDB$DATABASE");
    set.Open({{"NAME", name_}, {"TEXT", value}});
    set.Fetch();
    is_set_ = true;
  }

  DbConnection& connection_;
  const char* const name_;
  bool is_set_ = false;
};

// The station that the changes come from, which needs no copy of them.
struct SourceOfChanges : SessionContext {
  SourceOfChanges(DbConnection& connection, const std::string& ae_title)
      : SessionContext(connection, "SOURCEAETITLE", ae_title) {}
};

// What rows have lacked. Other stations get it with the copy of the object that brought it.
struct Completion : SessionContext {
  explicit Completion(DbConnection& connection) : SessionContext(connection, "ISCOMPLETION", "Y") {}
};

struct TimeContext : SessionContext {
  TimeContext(DbConnection& connection, const char* name, TDateTime time)
      : SessionContext(connection, name, FormatDateTime("yyyy-mm-dd hh:nn:ss.zzz", time)) {}
};

// When they were made, where that isn't now.
struct TimeOfChanges : TimeContext {
  TimeOfChanges(DbConnection& connection, TDateTime time)
      : TimeContext(connection, "TIMEOFCHANGE", time) {}
};

// Corrections whose times the other station tells with them. Whose a study is was decided at
// `time`.
struct ToldCorrections : TimeContext {
  ToldCorrections(DbConnection& connection, TDateTime time)
      : TimeContext(connection, "TIMETOLD", time) {}
};

}  // namespace station
