#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "data/access/priority_model.h"
#include "host/db/queries.h"
#include "services/base/rows.h"

namespace station {

// Reads what the front end shows of studies in a list.
class StudyRows {
 public:
  // Bookmarks and snoozed alerts are the user's own; the machine is the one that studies may have
  // been sent to beforehand.
  StudyRows(DbClient& db, int user_id, std::string client_machine_name,
            const TZRPriorityListModel& priorities);

  // False when the study is gone by now.
  bool Read(int internal_study_id, TStudySourceInfo& study);

 private:
  TZRADOQuery query_;
  RowReader reader_{TStudySourceInfo::Type};
  const int user_id_;
  const std::string client_machine_name_;
  const TZRPriorityListModel& priorities_;
};

}  // namespace station
