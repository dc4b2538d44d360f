#pragma once

#include <string>
#include <vector>

#include "contract/patient_registration_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// What the desk sees of a patient's past beside his registration.

// The newest first, as far as each of these users may see them. Ordered studies have no date yet.
TZRPatientStudyHistoryListInfo ReadStudyHistory(DbClient& db, int patient,
                                                const std::vector<Ref<TDetailedUser>>& users);

TStudyDiagCodeInfoList ReadDiagnoses(DbClient& db, int patient);
void SaveDiagnosisStatuses(DbClient& db, const TStudyDiagCodeInfoList& diagnoses);

THealthVaultSummaryExportLogInfoList ReadExportLog(DbClient& db, int patient);

// What others have entered that begins so, the most frequent first.
TPatientAllergyInfoList SearchAllergyNames(DbClient& db, const std::string& beginning);
// For text in capitals, whatever letters were entered.
TDrugDetailInfoList SearchMedicationNames(DbClient& db, const std::string& beginning);

}  // namespace station
