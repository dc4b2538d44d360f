#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Merge two records of one patient or one study: the new record receives everything that belongs to
// the old one, which is then deleted. Both functions do all of this or nothing, and try again after
// a conflict with another transaction. They return the studies that others have joined.

// Also merges studies that both patients have under the same accession number. The old patient ID
// still leads to the patient. Throws EInvalidPatient if one of the patients doesn't exist.
IntArray MergePatient(DbClient& db, const TMergeOperationInfo& merge);

IntArray MergeStudy(DbClient& db, const TMergeStudyOperationInfo& merge);

// To be called for these studies once the merge is complete: they may be read together with others,
// where nobody has seen the reports that came with a merged one.
void ShowReports(DbClient& db, const IntArray& studies);

}  // namespace station
