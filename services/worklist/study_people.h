#pragma once

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"
#include "services/base/text_search.h"

namespace station {

// Adds what the front end searches for about the people of a study: who reads, referred, performs
// or writes it, and who is asked for advice. "Me" is the user.
void AddStudyPeopleCriteria(TSQLSelect& search, const TStudyQueryInfo& wanted,
                            const TDetailedUser& user, Accents accents);

}  // namespace station
