#include "services/records/record_merge.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "data/patients/patient_identity.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "services/base/rows.h"
#include "services/billing/charges.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"
#include "services/records/record_change.h"
#include "services/records/study_groups.h"
#include "services/reports/signing.h"

namespace station {
namespace {

// -1 when there is none.
int FindKey(DbClient& db, const PatientIdentity& patient) {
  const Call found(
      db, "GET_INTERNALPATIENTID",
      {{"PATIENTID", patient.PatientID}, {"ISSUEROFPATIENTID", patient.IssuerOfPatientID}});
  return found["INTERNALPATIENTID"].IsNull() ? -1 : found["INTERNALPATIENTID"].AsInteger();
}

int FindPatient(DbClient& db, const PatientIdentity& patient) {
  const int key = FindKey(db, patient);
  if (key >= 0) return key;
  throw EInvalidPatient(
      fmt::format("Could not find Patient with Patient ID {} and Issuer of Patient ID {}",
                  patient.PatientID, patient.IssuerOfPatientID));
}

// Old and new UID of each study that both have.
std::vector<std::pair<std::string, std::string>> CommonStudies(DbClient& db,
                                                               const TMergeOperationInfo& merge) {
  std::vector<std::pair<std::string, std::string>> studies;
  for (OpenQuery row(db,
                     {"SELECT * FROM GET_STUDYMERGE_INFO(?, ?, ?, ?)", merge.OldPatientID,
                      merge.OldIssuerOfPatientID, merge.NewPatientID, merge.NewIssuerOfPatientID});
       row.Fetch();) {
    studies.emplace_back(row["OLDSTUDYINSTANCEUID"].AsString(),
                         row["NEWSTUDYINSTANCEUID"].AsString());
  }
  return studies;
}

// A study has one reader and one referring physician. Users who were that for either of two go on
// as consulting physicians: some see only studies in which they take part.
void KeepPhysicians(DbClient& db, const std::vector<StudyPlayer>& former, int study) {
  for (const StudyPlayer& player : former) {
    const int user = player.Person.UserID;
    if (user > 0 && player.PlayerType <= TStudyPlayerType::sptReferringPhysician &&
        !Value<int>(db, {"SELECT FIRST 1 1 FROM STUDYPLAYERLIST"
                         " WHERE INTERNALSTUDYID = ? AND USERID = ?",
                         study, user})) {
      AddConsultingPhysician(db, NameOf(player.Person), study, user);
    }
  }
}

// Returns the study that stays.
int MergeStudies(DbClient& db, const std::string& old_uid, const std::string& new_uid,
                 const std::string& user_name, bool is_same_person = false) {
  RequireChangeScope(db);
  const int study = GetInternalStudyIDForStudyUID(db, new_uid);
  const IntArray both{GetInternalStudyIDForStudyUID(db, old_uid), study};
  const std::vector<StudyPlayer> people = ReadStudyPlayers(db, both);
  const IntArray charged =
      Column<IntArray>(db, {"SELECT INTERNALSTUDYID FROM PATIENTSTUDY"
                            " WHERE INTERNALSTUDYID IN (?, ?) AND 'Y' IN (HL7BILLED, POSTEDCHARGE)",
                            both[0], both[1]});
  const bool is_one_charged = charged.size() == 1;
  const PricedProcedures paid =
      is_one_charged ? FindPricedProcedures(db, charged[0]) : PricedProcedures();
  Call(db, "MERGESTUDIES",
       {{"MERGEFROMSTUDYINSTANCEUID", old_uid},
        {"MERGETOSTUDYINSTANCEUID", new_uid},
        {"USERNAME", user_name},
        {"ISSAMEPERSON", is_same_person}});
  // What only the other one brings is still to be charged.
  if (is_one_charged) ChargeForMore(db, study, paid, user_name);
  ShareWithGroup(db, study, {user_name, ""});  // either of the two may have been in one
  KeepPhysicians(db, people, study);
  WaitIfToBeAmended(db, study);
  return study;
}

}  // namespace

IntArray MergePatient(DbClient& db, const TMergeOperationInfo& merge) {
  IntArray joined;
  if (merge.OldPatientID == merge.NewPatientID &&
      merge.OldIssuerOfPatientID == merge.NewIssuerOfPatientID) {
    return joined;
  }
  ChangeRecords(db, [&] {
    joined.clear();
    const PatientIdentity from{merge.OldPatientID, merge.OldIssuerOfPatientID};
    const PatientIdentity into{merge.NewPatientID, merge.NewIssuerOfPatientID};
    // Whoever got no answer asks again.
    if (FindKey(db, from) < 0 && HasComeAs(*db.Connection(), FindKey(db, into), from)) return;
    const int old_patient = FindPatient(db, from);
    const int new_patient = FindPatient(db, into);
    if (old_patient == new_patient) return;  // the IDs are written in two ways
    LockPatients(db, {old_patient, new_patient});
    LockStudies(db, Column<IntArray>(db, {"SELECT INTERNALSTUDYID FROM PATIENTSTUDY"
                                          " WHERE INTERNALPATIENTID IN (?, ?)",
                                          old_patient, new_patient}));
    for (const auto& [old_uid, new_uid] : CommonStudies(db, merge)) {
      joined.push_back(MergeStudies(db, old_uid, new_uid, merge.UserName, /*is_same_person=*/true));
    }
    const bool follows_payer = HasTypeOfPayer(db, new_patient);
    const auto insurance = Value<int>(db, {"SELECT FIRST 1 INTERNALCOVERAGEID"
                                           " FROM PATIENTCOVERAGEMAP WHERE INTERNALPATIENTID = ?",
                                           old_patient});
    Call(db, "MERGEPATIENTS",
         {{"MERGEFROMINTERNALPATIENTID", old_patient},
          {"MERGETOINTERNALPATIENTID", new_patient},
          {"USERNAME", merge.UserName}});
    if (follows_payer) TakeTypeOfPayer(db, new_patient, {merge.UserName, ""});
    if (insurance) PostAccount(db, new_patient, AccountChange::New);
  });
  return joined;
}

IntArray MergeStudy(DbClient& db, const TMergeStudyOperationInfo& merge) {
  IntArray joined;
  ChangeRecords(db, [&] {
    LockStudies(
        db, WithGroupedStudies(db, {GetInternalStudyIDForStudyUID(db, merge.OldStudyInstanceUID),
                                    GetInternalStudyIDForStudyUID(db, merge.NewStudyInstanceUID)}));
    // What was read together with the study, or compared, stays with its patient when the study
    // goes to another.
    const auto given_away =
        Value<int>(db, {"SELECT O.INTERNALSTUDYID FROM PATIENTSTUDY O JOIN PATIENTSTUDY N"
                        " ON N.STUDYINSTANCEUID = ? AND N.INTERNALPATIENTID <> O.INTERNALPATIENTID"
                        " WHERE O.STUDYINSTANCEUID = ?",
                        merge.NewStudyInstanceUID, merge.OldStudyInstanceUID});
    if (given_away) {
      WithdrawCharge(db, *given_away, merge.UserName);
      Call(db, "SPLIT_STUDYGROUP", {{"STUDY", *given_away}});
      Call(db, "FORGET_MATCHES", {{"STUDYUID", merge.OldStudyInstanceUID}});
    }
    joined = {
        MergeStudies(db, merge.OldStudyInstanceUID, merge.NewStudyInstanceUID, merge.UserName)};
  });
  return joined;
}

void ShowReports(DbClient& db, const IntArray& studies) {
  if (studies.empty()) return;
  try {
    CopyReportsToGroup(db, studies, CopiedReports::All);
  } catch (const std::exception& failure) {
    LogMsgFmt("Reports of merged studies can't be copied to their group: %s", failure.what());
  }
}

}  // namespace station
