#pragma once

#include <span>
#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/priority_model.h"
#include "database/connection/db_statement.h"
#include "services/worklist/study_search.h"

namespace station {

// Reads what the front end shows of studies in a list; those that are gone by now are left out.
// Bookmarks and snoozed alerts are the user's own; the machine is the one that studies may have
// been sent to beforehand.
TStudySourceInfoList ReadStudies(DbClient& db, std::span<const FoundStudy> studies, int user_id,
                                 const std::string& client_machine_name,
                                 const TZRPriorityListModel& priorities);

// A page of what a search finds, as the front end shows it, and the whole of it.
TStudySearchResponse FindStudies(DbClient& db, const TStudySearchRequest& request,
                                 const StudySearchUsers& users);
TStudySearchResponse FindAllStudies(DbClient& db, const TStudySearchRequest& request,
                                    const StudySearchUsers& users);

}  // namespace station
