#pragma once

#include <span>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/priority_model.h"
#include "database/connection/db_statement.h"
#include "services/worklist/study_search.h"

namespace station {

// Reads what lists show of the studies. Studies that have been deleted meanwhile are left out.
// Bookmarks and snoozed alerts are those of the user. `client_machine_name` is the computer to
// which studies may have been sent in advance.
TStudySourceInfoList ReadStudies(DbClient& db, std::span<const FoundStudy> studies, int user_id,
                                 const std::string& client_machine_name,
                                 const TZRPriorityListModel& priorities);

// Return one page of what a search finds, and all of it.
TStudySearchResponse FindStudies(DbClient& db, const TStudySearchRequest& request,
                                 const StudySearchUsers& users);
TStudySearchResponse FindAllStudies(DbClient& db, const TStudySearchRequest& request,
                                    const StudySearchUsers& users);

}  // namespace station
