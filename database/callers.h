#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "database/connection/db_pool.h"
#include "database/connection/db_statement.h"

namespace station {

// SQL that callers of the station wrote runs as a database user of its own. He may read every table
// that holds no secrets, and change nothing: not even draw a key.

// Makes this user for the database and says what he may read. Belongs to each change of the schema.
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
std::shared_ptr<DbPool> GetCallersDBPool();
void ReleaseCallersDBPool();

}  // namespace station
