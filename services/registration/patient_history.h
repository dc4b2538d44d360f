#pragma once

#include <string>
#include <vector>

#include "contract/patient_registration_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The patient's past as the registration desk sees it.

// Returns the studies that all of these users may see, the newest first. Ordered studies have no
// date yet.
TZRPatientStudyHistoryListInfo ReadStudyHistory(DbClient& db, int patient,
                                                const std::vector<Ref<TDetailedUser>>& users);

TStudyDiagCodeInfoList ReadDiagnoses(DbClient& db, int patient);
void SaveDiagnosisStatuses(DbClient& db, const TStudyDiagCodeInfoList& diagnoses);

THealthVaultSummaryExportLogInfoList ReadExportLog(DbClient& db, int patient);

// Returns earlier entries that begin like this text, the most frequent first.
TPatientAllergyInfoList SearchAllergyNames(DbClient& db, const std::string& beginning);
// The same without regard to case; `text` has to be in capitals.
TDrugDetailInfoList SearchMedicationNames(DbClient& db, const std::string& beginning);

}  // namespace station
