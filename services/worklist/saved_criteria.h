#pragma once

#include <string_view>

#include "data/access/sql.h"

namespace station {

// The condition of a saved worklist, for a search in which S is WORKLISTDISPLAY.
struct SavedCriteria {
  Sql condition;
  Sql joins;  // of the tables that it needs besides S
  // What the search may begin with in place of S: the few studies that can meet the condition.
  // Empty if they aren't few, or not known.
  Sql studies;
};

// Front ends send it as SQL; of that it may hold comparisons of a study's columns with constants,
// joined by AND, OR, NOT and parentheses, and days as seen from today:
//
//   (S.SCHEDULEDMODALITY IN ('CT', 'MR')) AND NOT (S.INSTITUTIONNAME LIKE 'EAST%')
//   S.BIRTHDATE IS LAST 7 DAYS
//
// Throws EPatientAndStudyQuery for anything else.
SavedCriteria ReadSavedCriteria(DbClient& db, std::string_view criteria);

}  // namespace station
