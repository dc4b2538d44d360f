#pragma once

#include <string>

#include "contract/patient_study_series_record_service.h"
#include "contract/tessarondel.h"
#include "database/connection/db_statement.h"

namespace station {

struct DictatingUser {
  int id = 0;
  std::string name;
};

// What the front end has to know when a user begins to dictate: the station's settings, and what he
// may do with the study. A study that he may not see remains empty, and so does that of an unknown
// object; without an object, `internal_study_id` names the study. One that is read together with
// others is described by the study that holds their reports.
TDictStudyInfo ReadDictationStart(DbClient& db, const DictatingUser& user, int internal_study_id,
                                  const std::string& sop_instance_uid);

}  // namespace station
