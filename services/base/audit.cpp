#include "services/base/audit.h"

#include "foundation/dates.h"
#include "services/base/rows.h"

namespace station {

void AuditPatient(DbClient& db, int internal_patient_id, const std::string& user_name,
                  const std::string& deed, const std::string& data) {
  OpenQuery patient(db, {"SELECT PATIENTID, ISSUEROFPATIENTID FROM PATIENTMODULE"
                         " WHERE INTERNALPATIENTID = ?",
                         internal_patient_id});
  if (!patient.Fetch()) return;
  Call(db, "LOGPATIENT_WITHOUT_USER_CHECK",
       {{"PATIENTID", patient[0].AsValue()},
        {"ISSUEROFPATIENTID", patient[1].AsValue()},
        {"USERNAME", user_name},
        {"ACCESSTYPE", deed},
        {"ACCESSEDDATA", data},
        {"MODIFIEDDATA", DbValue()}});
}

void AuditStudy(DbClient& db, int internal_study_id, const std::string& user_name,
                const std::string& deed, const std::string& data) {
  const auto uid = Value<std::string>(
      db,
      {"SELECT STUDYINSTANCEUID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?", internal_study_id});
  if (!uid) return;
  Call(db, "LOGSIMPLESTUDYACCESS",
       {{"STUDYINSTANCEUID", *uid},
        {"USERNAME", user_name},
        {"ACCESSDATETIME", Now()},
        {"ACCESSDATETIMEUTC", NowUTC()},
        {"ACCESSTYPE", deed},
        {"STATUSID", -1},
        {"USERID", -1},
        {"ACCESSEDDATA", data},
        {"MODIFIEDDATA", DbValue()}});
}

void AuditStudyInList(DbClient& db, int internal_study_id, const std::string& user_name,
                      const std::string& deed) {
  AuditStudy(db, internal_study_id, user_name, deed, "LIST");
}

}  // namespace station
