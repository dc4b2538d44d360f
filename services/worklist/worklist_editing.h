#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "services/worklist/saved_worklists.h"

namespace station {

// The worklists of one owner as the front end edits them: a set of rows that goes out whole and
// comes back as its changes.

struct WorklistOwner {
  const WorklistOwnerType& type;
  int id;
  std::string name;
};

TWorklistDef ReadWorklistDef(DbClient& db, const WorklistOwner& owner);

// Writes the changes, as far as they concern this owner's worklists, and his default. Returns the
// rows as they are by now. Throws EWorklistUpdateException when one could not be written; the
// caller has to undo the others.
Binary ApplyWorklistDef(DbClient& db, const WorklistOwner& owner, const TWorklistDef& changes);

// The statuses in which the user may see studies, as rows.
Binary ReadStatusList(DbClient& db, const std::string& user_name);

}  // namespace station
