#pragma once

#include <string>
#include <string_view>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A worklist is a saved search for studies: a row of USERWORKLIST or ROLEWORKLIST.

// Returns the search that such a row defines. The offset from UTC, in minutes, is that of the user,
// for days and times that are meant in local time.
TStudyQueryInfo GetStudyQueryInfo(const DbStatement& worklist, int client_utc_offset);

// Returns the condition in such a row's column CRITERIA. Throws EXMLError if it can't be read.
std::string WorklistCondition(const std::string& criteria);

// The columns that a worklist's condition may use: the names that the editor shows, and those in
// the condition.
const TWorklistCriteriaFieldArray& WorklistCriteriaFields();

// What of such a condition can be said of the scheduler's resources, which have a facility and a
// modality; empty when it names neither.
std::string GetSchedulerResourceCriteria(std::string_view criteria);

}  // namespace station
