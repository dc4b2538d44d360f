#pragma once

#include <string>

#include "contract/reportinfo.h"
#include "database/connection/db_statement.h"

namespace station {

// The reports and documents of studies, as far as a user may see them. Only users who write or sign
// reports see unsigned ones. Without a user, as on a disc, only signed reports are listed.

TReportStudyInfo ListReportsOfStudy(DbClient& db, int user_id, const std::string& study_uid);

// The reports that hold, for each of the patient's other studies and those of linked patients.
TReportStudyInfoList ListPriorReports(DbClient& db, int user_id, const std::string& patient_id,
                                      const std::string& issuer, const std::string& study_uid,
                                      TDateTime study_date);

// Those that belong to the patient, whatever study they came with.
TReportStudyInfoList ListPatientDocuments(DbClient& db, int user_id, const std::string& patient_id,
                                          const std::string& issuer);

// Removes the reports that don't count when the study is a prior one: unsigned ones where there are
// signed ones, and preliminary ones where there are diagnostic ones.
void KeepReportsThatHold(TReportStudyInfo& study);

}  // namespace station
