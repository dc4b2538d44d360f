#pragma once

#include <string>
#include <string_view>

#include "data/access/providers.h"
#include "database/connection/db_statement.h"

namespace station {

// For providers whose parameters name a patient or a study. Patients whom the user may not see have
// no studies, and their studies have nothing in them. These providers name the `caller` USERNAME.

// Before the records of patient PATIENTID with ISSUEROFPATIENTID are read, who may have another ID
// since.
void ShowPatient(DbClient& db, RecordsRequest& request);
// Before those of study STUDYINSTANCEUID, or of the one that it has joined since.
void ShowStudy(DbClient& db, RecordsRequest& request);
// Before those of the study that `parameter` names.
void ShowStudyNamedBy(std::string_view parameter, DbClient& db, RecordsRequest& request);

// Whether the user sees the patient of a study. Without a user, the caller is an administrator or
// the station.
bool SeesStudysPatient(DbClient& db, const std::string& user_name, const DbValue& study_uid);

// Empty for a parameter that isn't there or is no text.
std::string TextOf(const std::vector<DbParam>& params, std::string_view name);

}  // namespace station
