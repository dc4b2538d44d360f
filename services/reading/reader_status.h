#pragma once

#include <string>

#include "contract/ris_study_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Who reads a study, since when, whether he has it open at this moment, and how far its report is.
// Asked before somebody else opens the study or writes one.
TZRStudyReadingPhysicianStatusInfo ReadReaderStatus(DbClient& db, const std::string& study_uid);

}  // namespace station
