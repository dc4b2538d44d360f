#pragma once

#include <string>

#include "database/connection/db_statement.h"

namespace station {

// Whether a patient meets the condition of a rule. Rules are written in SQL over the patient's
// tables: PM the patient with his AGE, PP his problems with their codes PB, PR races, PMED
// medications, PA allergies, PLAB laboratory results, PV visits. Every patient meets an empty one.
// What a condition calls can't change anything. Throws FirebirdError for one that isn't sound.
bool MeetsCriteria(DbClient& db, int internal_patient_id, const std::string& criteria);

}  // namespace station
