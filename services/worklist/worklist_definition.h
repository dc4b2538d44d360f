#pragma once

#include <string>
#include <string_view>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A worklist is a saved search for studies: a row of USERWORKLIST or ROLEWORKLIST.

// The search that such a row stands for. Days, and times of the day, that are the user's own are
// reckoned by his offset from UTC in minutes.
TStudyQueryInfo GetStudyQueryInfo(const DbStatement& worklist, int client_utc_offset);

// The condition that such a row's column CRITERIA holds. Throws EXMLError when it can't be read.
std::string WorklistCondition(const std::string& criteria);

// What the condition of a worklist may be about: the names that its editor shows, and those that
// the condition uses.
const TWorklistCriteriaFieldArray& WorklistCriteriaFields();

// What of such a condition can be said of the scheduler's resources, which have a facility and a
// modality; empty when it names neither.
std::string GetSchedulerResourceCriteria(std::string_view criteria);

}  // namespace station
