#pragma once

#include "contract/clinical_decision_support_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Rules tell a role what to consider with some patients. Their conditions are written in SQL over
// the patient's tables: PM the patient with his AGE, PP his problems with their codes PB, PR races,
// PMED medications, PA allergies, PLAB laboratory results, PV visits. Every patient meets an empty
// one. What a condition calls can't change anything.

enum class UnsoundRules { AreRefused, AreSkipped };

// The active rules of a role that a patient meets, without their keys, since they are shown and not
// edited. For a condition that can't be run throws FirebirdError, or logs it and goes on.
TClinicalDecisionSupportInfoList FindMetRules(DbClient& db, int internal_patient_id, int role,
                                              UnsoundRules unsound);

}  // namespace station
