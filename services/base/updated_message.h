#pragma once

#include <string>

#include "database/connection/db_statement.h"

namespace station {

// The message when another user has saved first: "Study with Accession Number 17 has been updated
// by Smith, Anna on 12/21/2026 10:15:00 AM." Who and when are left out unless that was after the
// version that they know.
std::string StudyUpdatedMessage(DbClient& db, int internal_study_id,
                                const std::string& accession_number, int known_version);
std::string PatientUpdatedMessage(DbClient& db, int internal_patient_id,
                                  const std::string& patient_id, int known_version);

}  // namespace station
