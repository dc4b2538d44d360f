#pragma once

#include "contract/tessarondelrodltypes.h"
#include "data/access/sql.h"

namespace station {

// The column of WORKLISTDISPLAY with the date that the search is about: as it was where the study
// was made, or in UTC when the search counts in UTC or in the user's own time.
SqlName StudyDateColumn(const TStudyQueryInfo& wanted);

// The condition on this date and its time of day; empty when the search sets none.
Sql StudyDateCriteria(const TStudyQueryInfo& wanted);

}  // namespace station
