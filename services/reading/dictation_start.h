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

// Returns what the front end needs when a user begins to dictate: the station's settings, and what
// the user may do with the study. The study is that of the object or, without one,
// `internal_study_id`; of a group it is the one that holds the reports. Its part stays empty if the
// object is unknown or the user may not see the study.
TDictStudyInfo ReadDictationStart(DbClient& db, const DictatingUser& user, int internal_study_id,
                                  const std::string& sop_instance_uid);

}  // namespace station
