#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "database/connection/db_pool.h"
#include "database/connection/db_statement.h"

namespace station {

// Queries that callers of the station wrote run as a database user of their own, which may read
// every table that holds no secrets, and change nothing: not even draw a key.

// Makes this user for the database and says what it may read. Belongs to each change of the schema.
void AdmitCallers(FirebirdAttachment& attachment);

// The text with the names of the views that leave the secrets out (database/secrets.txt). Whatever
// still names their tables is refused by the database.
std::string WithoutSecrets(std::string_view sql);

// A table, view or procedure that the text names and the others don't; empty when there is none.
// What stands in quotes and comments counts, too, so that nothing hides there.
std::string OtherTable(DbClient& db, std::string_view sql, std::string_view others);

// The process's connections for such texts, on the database of these options. They are opened for
// the first caller: a server makes the user only then, for which the station's own login has to be
// an administrator's.
void UseCallersDBPool(const DbPoolOptions& options);
void ReleaseCallersDBPool();

// Few queries of callers run at a time, and one user never has all places: a query may take all of
// a processor, and the others have work to do.
inline constexpr int kMostCallersQueries = 4;
inline constexpr int kMostCallersQueriesOfOne = 3;

// A connection for one query of a user.
class CallersConnection {
 public:
  // Waits for a moment where others are first. Throws EZRADODBException when that doesn't help.
  explicit CallersConnection(int user_id);
  ~CallersConnection();
  CallersConnection(const CallersConnection&) = delete;
  CallersConnection& operator=(const CallersConnection&) = delete;

  DbConnection* get() const { return connection_.get(); }

 private:
  const int user_id_;
  LentConnection connection_;
};

// Throws std::invalid_argument unless a text that an administrator has written is one INSERT,
// UPDATE, DELETE or EXECUTE PROCEDURE, and leaves the schema, the users and all tables with secrets
// alone.
void CheckCallersChange(DbConnection& connection, std::string_view sql);

}  // namespace station
