#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"
#include "services/worklist/saved_worklists.h"

namespace station {

// The worklists of one owner for the front end's editor, which gets all rows and returns the
// changed ones.

struct WorklistOwner {
  const WorklistOwnerType& type;
  int id;
  std::string name;
};

TWorklistDef ReadWorklistDef(DbClient& db, const WorklistOwner& owner);

// Writes the changes to this owner's worklists, and the default. Ignores rows of other owners.
// Returns the changed rows as they are stored now, or nothing without changes. Throws
// EWorklistUpdateException if one can't be written; the caller has to undo the others then.
Binary ApplyWorklistDef(DbClient& db, const WorklistOwner& owner, const TWorklistDef& changes);

// The statuses of studies that the user may see, as rows.
Binary ReadStatusList(DbClient& db, const std::string& user_name);

}  // namespace station
