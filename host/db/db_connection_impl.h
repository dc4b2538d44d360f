#pragma once

// What connections and statements share; nobody else includes it.

#include <vector>

#include "host/db/db_statement.h"
#include "host/db/prepared_statement.h"

namespace station {

struct DbConnection::Impl {
  explicit Impl(DbConnectionOptions options) : options(std::move(options)) {}

  const DbConnectionOptions options;
  std::unique_ptr<FirebirdAttachment> attachment;
  StatementCache statements;
  std::vector<DbStatement*> in_use;  // hold a prepared statement of this connection

  int level = 0;  // 1 between BeginTrans and its end
  int depth = 0;  // of DbTransaction scopes within the outermost one
  std::unique_ptr<FirebirdTransaction> reading;
  std::unique_ptr<FirebirdTransaction> writing;
  std::optional<FirebirdError> last_error;
  bool broken = false;  // the database has gone away

  FirebirdAttachment& Attachment();
  // Where the next statement runs. Once something was changed, everything runs beside the changes,
  // so that later queries see them.
  FirebirdTransaction& Transaction(bool changes);
  // Outside of BeginTrans each statement is a transaction of its own: ends it unless rows are still
  // to be read.
  void EndAutomatic(bool commit);
  // Lets go of all rows, then ends both transactions.
  void End(bool commit);
  void Note(const FirebirdError& error);
};

}  // namespace station
