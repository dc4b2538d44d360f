#pragma once

#include <functional>
#include <string>

#include "host/db/db_statement.h"

namespace station {

// A query that a data provider reads. Reading steps through the rows one by one unless a handler
// takes over, for example to pass all further rows of the same key.
class ProviderQuery : public DbStatement {
 public:
  std::function<void(ProviderQuery&)> OnProviderRecordIncrement;

  // One step of the provider. False when the rows have ended.
  bool BlockReadNext();

  // The table that the provider writes changes back to: that of the first column.
  std::string PSGetTableName() const;

 protected:
  using DbStatement::DbStatement;
};

// Statements of the modules on the ADO pool.
class TZRADOQuery : public ProviderQuery {
 public:
  TZRADOQuery(DbClient* owner, std::string sql = {});
  TZRADOQuery(DbConnection& connection, std::string sql = {});
};

class TZRADOCommand : public DbStatement {
 public:
  TZRADOCommand(DbClient* owner, std::string sql = {});
  TZRADOCommand(DbConnection& connection, std::string sql = {});
};

// Statements of the modules on the client-library pool.
class TZRIBQuery : public ProviderQuery {
 public:
  TZRIBQuery(DbClient* owner, std::string sql = {});
  TZRIBQuery(DbConnection& connection, std::string sql = {});
};

using TZRIBSQL = DbStatement;

// A stored procedure, called by its name and the names of its inputs. Its outputs are the current
// row after Execute.
//
//   VerifyProc.Execute({{"GUID", session}});
//   bool valid = VerifyProc["RESULT"].AsString() == "Y";
class TZRIBStoredProc : public DbStatement {
 public:
  TZRIBStoredProc(DbClient* owner, std::string procedure);
  TZRIBStoredProc(DbConnection& connection, std::string procedure);
};
using TADOStoredProc = TZRIBStoredProc;

}  // namespace station
