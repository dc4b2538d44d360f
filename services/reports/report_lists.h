#pragma once

#include <string>

#include "contract/reportinfo.h"
#include "database/connection/db_statement.h"

namespace station {

// The reports and documents of studies, as far as a user may see them. Reports that wait for their
// signature are for those who write or sign them. No user, as on a disc, sees signed reports only.

TReportStudyInfo ListReportsOfStudy(DbClient& db, int user_id, const std::string& study_uid);

// Of the patient's other studies, and of those linked with him: of each the reports that hold.
TReportStudyInfoList ListPriorReports(DbClient& db, int user_id, const std::string& patient_id,
                                      const std::string& issuer, const std::string& study_uid,
                                      TDateTime study_date);

// Those that belong to the patient, whatever study they came with.
TReportStudyInfoList ListPatientDocuments(DbClient& db, int user_id, const std::string& patient_id,
                                          const std::string& issuer);

// Leaves of a study's reports those that count when it is a prior one: the signed ones where there
// are such, and no preliminary ones beside diagnostic ones.
void KeepReportsThatHold(TReportStudyInfo& study);

}  // namespace station
