#pragma once

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "services/base/text_search.h"

namespace station {

// Adds the front end's conditions to a search in which S is WORKLISTDISPLAY. "Me" is the user.
// Members that are empty or consist of wildcards add nothing.
void AddStudyCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted,
                      const TDetailedUser& user, Accents accents);

}  // namespace station
