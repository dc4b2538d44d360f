#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns who reads a study and since when, whether the reader has it open now, and how far the
// report is. Front ends ask before another user opens or reports the study.
TZRStudyReadingPhysicianStatusInfo ReadReaderStatus(DbClient& db, const std::string& study_uid);

}  // namespace station
