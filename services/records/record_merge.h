#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Merge two records of one patient or one study: the new record receives everything that belongs to
// the old one, which is then deleted. Both functions do all of this or nothing, and try again after
// a conflict with another transaction.

// Also merges studies that both patients have under the same accession number. The old patient ID
// still leads to the patient. Throws EInvalidPatient if one of the patients doesn't exist.
void MergePatient(DbClient& db, const TMergeOperationInfo& merge);

void MergeStudy(DbClient& db, const TMergeStudyOperationInfo& merge);

}  // namespace station
