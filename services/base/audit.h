#pragma once

#include <string>

#include "database/connection/db_statement.h"

namespace station {

// Notes in the audit that a user has done something with a patient or a study, such as "STUDY
// ORDERED", and to which of their data. The row is part of the caller's change: both stay or
// neither.
void AuditPatient(DbClient& db, int internal_patient_id, const std::string& user_name,
                  const std::string& deed, const std::string& data = "PATIENT");
void AuditStudy(DbClient& db, int internal_study_id, const std::string& user_name,
                const std::string& deed, const std::string& data = "STUDY");
// That the user has found or changed a study in a list, without opening it.
void AuditStudyInList(DbClient& db, int internal_study_id, const std::string& user_name,
                      const std::string& deed = "STUDY UPDATED");

}  // namespace station
