#pragma once

#include <map>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/priority_model.h"
#include "data/access/sql.h"
#include "services/base/text_search.h"

namespace station {

// What searches name and rows hold as numbers.
struct StudyValues {
  TZRPriorityListModel priorities;
  std::map<std::string, int> statuses;
};

// Adds what the front end searches for to a search in which S is WORKLISTDISPLAY. "Me" is the user.
// Members that are empty, or hold nothing but wildcards, add nothing.
void AddStudyCriteria(TSQLSelect& search, const TStudyQueryInfo& wanted, const TDetailedUser& user,
                      const StudyValues& values, Accents accents);

}  // namespace station
