#pragma once

#include "contract/clinical_decision_support_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Rules tell the users of a role what to consider with some patients. Their conditions are written
// in SQL over the patient's tables: PM the patient with the AGE, PP the problems with their codes
// PB, PR races, PMED medications, PA allergies, PLAB laboratory results, PV visits. Every patient
// meets an empty condition. What a condition calls can't change anything.

// Returns the active rules of a role that a patient meets. They have no keys, since they are shown
// and not edited. A condition that can't be run is logged, and no patient meets it.
TClinicalDecisionSupportInfoList FindMetRules(DbClient& db, int internal_patient_id, int role);

// Throws ERecordRefused for a rule whose condition can't be run.
void CheckCriteria(DbClient& db, const TClinicalDecisionSupportInfo& rule);

}  // namespace station
