#include "services/records/record_access.h"

#include <algorithm>

#include "data/access/long_list.h"
#include "data/patients/patient_identity.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "services/base/rows.h"
#include "services/base/users.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

void Check(bool is_seen) {
  if (is_seen) return;
  throw EZRRemoteException(kPatientIsUnseen);
}

void CheckSeesPatientsOf(DbClient& db, int user_id, const Sql& studies) {
  if (SeesAllStudies(db, user_id)) return;
  const Ref<TDetailedUser> user = GetDetailedUserWithUserID(db, user_id);
  for (const int patient : Column<IntArray>(
           db, {"SELECT DISTINCT INTERNALPATIENTID FROM PATIENTSTUDY WHERE %s", studies})) {
    Check(user && SeesPatient(db, *user, patient));
  }
}

}  // namespace

void CheckSeesPatient(DbClient& db, int user_id, int internal_patient_id) {
  Check(SeesPatient(db, user_id, internal_patient_id));
}

void CheckSeesPatientsOf(DbClient& db, int user_id, const StringArray& study_uids) {
  CheckSeesPatientsOf(db, user_id, IsIn("STUDYINSTANCEUID", study_uids));
}

void CheckSeesPatientsOf(DbClient& db, int user_id, const IntArray& internal_study_ids) {
  CheckSeesPatientsOf(db, user_id, IsIn("INTERNALSTUDYID", internal_study_ids));
}

void CheckReadsStudy(DbClient& db, int user_id, int internal_study_id) {
  Check(internal_study_id == -1 || ReadsStudy(db, user_id, internal_study_id, StudyScope::Open));
}

IntArray LockPatients(DbClient& db, IntArray internal_patient_ids) {
  RequireChangeScope(db);
  std::ranges::sort(internal_patient_ids);
  IntArray found;
  for (const int patient : internal_patient_ids) {
    if (LockPatient(*db.Connection(), patient)) found.push_back(patient);
  }
  return found;
}

void KeepPatient(DbClient& db, int internal_patient_id) {
  if (LockPatients(db, {internal_patient_id}).empty()) {
    throw EExceptionMsg(kPatientIsGone);
  }
}

int PresentPatientKey(DbClient& db, int internal_patient_id) {
  return Value<int>(db,
                    {"SELECT LOGGED_PATIENT(?, NULL, NULL) FROM RDB$DATABASE", internal_patient_id})
      .value_or(internal_patient_id);
}

int KeyIfVisible(DbClient& db, int user_id, int internal_patient_id) {
  const int present = PresentPatientKey(db, internal_patient_id);
  return SeesPatient(db, user_id, present) ? present : -1;
}

int KeyIfFindable(DbClient& db, int user_id, int internal_patient_id) {
  const int present = PresentPatientKey(db, internal_patient_id);
  return FindsPatient(db, user_id, present) ? present : -1;
}

int StudyKeyIfVisible(DbClient& db, int user_id, int internal_study_id) {
  const int study = PresentStudyKey(db, internal_study_id);
  return ReadsStudy(db, user_id, study) ? study : -1;
}

std::string StudyUIDIfVisible(DbClient& db, int user_id, const std::string& study_uid,
                              StudyScope scope) {
  const int study = GetInternalStudyIDForStudyUID(db, study_uid);
  return ReadsStudy(db, user_id, study, scope) ? study_uid : "";
}

int FirstOfGroupIfVisible(DbClient& db, int user_id, const std::string& study_uid,
                          int known_first) {
  if (known_first < 1) return known_first;
  const auto first =
      Value<int>(db, {"SELECT G.PRIMARYINTERNALSTUDYID FROM STUDYGROUP G JOIN PATIENTSTUDY S"
                      " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE S.STUDYINSTANCEUID = ?",
                      study_uid});
  return first && ReadsStudy(db, user_id, *first) ? *first : -1;
}

std::string OpenStudyUIDIfVisible(DbClient& db, int user_id, const std::string& study_uid) {
  return StudyUIDIfVisible(db, user_id, PresentStudyUID(db, study_uid).value_or(study_uid));
}

std::string ObjectUIDIfVisible(DbClient& db, int user_id, const std::string& sop_instance_uid) {
  return SeesObject(db, user_id, sop_instance_uid) ? Trim(sop_instance_uid) : "";
}

}  // namespace station
