#pragma once

#include <functional>
#include <string>

#include "database/connection/db_statement.h"

namespace station {

// A query that a data provider reads row by row.
class ProviderQuery : public DbStatement {
 public:
  using DbStatement::DbStatement;

  // Takes over the provider's step to the next row, for example to pass all further rows of the
  // same key.
  std::function<void(ProviderQuery&)> OnProviderRecordIncrement;

  // The provider's step. False when no row is left.
  bool BlockReadNext();

  // The table that the provider writes changes back to: that of the first column.
  const std::string& PSGetTableName() const { return Columns().at(0).table; }
};

// A kind of statement that differs from its base in what it logs.
template <class Base, const DbStatementLog& Log>
class Logged : public Base {
 public:
  explicit Logged(DbClient* owner, std::string sql = {}) : Base(owner, std::move(sql), Log) {}
  explicit Logged(DbConnection& connection, std::string sql = {})
      : Base(connection, std::move(sql), Log) {}
};

inline constexpr DbStatementLog kADOQueryLog{
    "TZRADOQuery.InternalOpen - %s - SQL Text %s, Parameters %s - Query Time Taken %d ms",
    "TZRADOQuery.InternalOpen - Name %s, Exception %s - SQL Text %s, Parameters %s"
    " - Query Open Time %d ms"};
inline constexpr DbStatementLog kADOCommandLog{
    "TZRADOCommand.Execute - %s - CommandText %s, Parameters %s - Time Taken %d ms",
    "TZRADOCommand.Execute - Name %s, Exception %s - CommandText %s, Parameters %s"
    " - Time Taken %d ms"};
inline constexpr DbStatementLog kIBQueryLog{
    "TZRIBQuery.InternalOpen - %s - SQL Text %s, Parameters %s - Query Time Taken %d ms",
    "TZRIBQuery.InternalOpen - Name %s, Exception %s - SQL Text %s, Parameters %s"
    " - Query Open Time %d ms"};
inline constexpr DbStatementLog kIBStoredProcLog{
    "TZRIBStoredProc.InternalExecQuery - %s - StoredProcName %s, Input Parameters %s"
    " - Time Taken %d ms",
    "TZRIBStoredProc.InternalExecQuery - Name %s, Exception %s - StoredProcName %s,"
    " Input Parameters %s - Time Taken %d ms"};

// Statements of the modules on the ADO pool, and of those on the client-library pool.
using TZRADOQuery = Logged<ProviderQuery, kADOQueryLog>;
using TZRADOCommand = Logged<DbStatement, kADOCommandLog>;
using TZRIBQuery = Logged<ProviderQuery, kIBQueryLog>;
using TZRIBSQL = DbStatement;

// A stored procedure, given by its name and called with the names of its inputs. Its outputs are
// the current row after Execute.
//
//   TZRIBStoredProc VerifyProc{this, "SESSION_VERIFY"};
//   VerifyProc.Execute({{"GUID", session}});
//   bool valid = VerifyProc["RESULT"].AsString() == "Y";
using TZRIBStoredProc = Logged<DbStatement, kIBStoredProcLog>;
using TADOStoredProc = TZRIBStoredProc;

}  // namespace station
