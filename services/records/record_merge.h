#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// A patient who was registered twice, or a study with two records, becomes one: the record that
// stays takes over all that the old one has, and the old one goes. Either of them does all or
// nothing, and tries again when another transaction is in its way.

// Studies that both patients have under the same accession number become one, too. The old ID still
// finds the patient. Throws EInvalidPatient when one of them isn't there.
void MergePatient(DbClient& db, const TMergeOperationInfo& merge);

void MergeStudy(DbClient& db, const TMergeStudyOperationInfo& merge);

}  // namespace station
