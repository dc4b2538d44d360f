#pragma once

// What connections and statements share; nobody else includes it.

#include <ctime>
#include <optional>
#include <set>
#include <vector>

#include "database/connection/db_statement.h"
#include "database/connection/prepared_statement.h"

namespace station {

struct DbConnection::Impl {
  explicit Impl(DbConnectionOptions options) : options(std::move(options)) {}

  const DbConnectionOptions options;
  std::unique_ptr<FirebirdAttachment> attachment;
  StatementCache statements;
  std::vector<DbStatement*> in_use;         // hold a prepared statement of this connection
  std::set<const DbStatement*> reading_on;  // those that keep their rows when a scope ends

  int level = 0;  // 1 between BeginTrans and its end
  int depth = 0;  // of DbTransaction scopes within the outermost one
  std::unique_ptr<FirebirdTransaction> reading;
  int readings = 0;  // in this transaction
  std::unique_ptr<FirebirdTransaction> writing;
  bool broken = false;  // the database has gone away
  std::time_t clock_checked = 0;
  std::optional<long> utc_offset;  // minutes, as the database knows it

  FirebirdAttachment& Attachment();
  // Tells the database how far the station's clock is from UTC, which changes twice a year.
  void FollowClock();
  // Where the next statement runs. Once something was changed, everything runs beside the changes,
  // so that later queries see them.
  FirebirdTransaction& Transaction(bool changes);
  // Where nothing can be changed.
  FirebirdTransaction& Reading();
  // Outside of BeginTrans each statement is a transaction of its own: ends it unless its rows are
  // still to be read.
  void EndAutomatic(bool commit);
  // Lets go of the rows that were read within the transaction, then ends the changes.
  void End(bool commit);
  // Undoes everything since the transaction began. What is being read stays open.
  void UndoChanges();
  // Remembers when the failure means that the connection is gone.
  void Note(const FirebirdError& error);
};

}  // namespace station
