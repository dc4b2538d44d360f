#pragma once

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "database/connection/db_statement.h"
#include "services/base/text_search.h"

namespace station {

// Adds the front end's conditions on the people of a study, from the reading physician to the
// consulting ones. "Me" is the user.
void AddStudyPeopleCriteria(DbClient& db, TSQLSelect& search, const TStudyQueryInfo& wanted,
                            const TDetailedUser& user, Accents accents);

}  // namespace station
