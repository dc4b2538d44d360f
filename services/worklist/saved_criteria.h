#pragma once

#include <string_view>

#include "data/access/sql.h"

namespace station {

// Adds the condition of a saved worklist to a search in which S is WORKLISTDISPLAY. Front ends send
// it as SQL; of that it may hold comparisons of a study's columns with constants, joined by AND,
// OR, NOT and parentheses, and days as seen from today:
//
//   (S.SCHEDULEDMODALITY IN ('CT', 'MR')) AND NOT (S.INSTITUTIONNAME LIKE 'EAST%')
//   S.BIRTHDATE IS LAST 7 DAYS
//
// Throws EPatientAndStudyQuery for anything else.
void AddSavedCriteria(TSQLSelect& search, std::string_view criteria);

}  // namespace station
