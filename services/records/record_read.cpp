#include "services/records/record_read.h"

#include <cstdlib>
#include <unordered_map>
#include <utility>

#include "data/access/priority_model.h"
#include "data/dicomtypes/dicom_codes.h"
#include "foundation/text.h"
#include "services/base/details.h"
#include "services/reading/study_players.h"
#include "services/records/record_tables.h"

namespace station {
namespace {

void AddPeople(DbClient& db, DetailedStudyRecordArray& studies) {
  IntArray keys;
  std::unordered_map<int, TStudyRecord*> by_key;
  for (TStudyRecord& study : studies) {
    keys.push_back(study.InternalStudyID);
    by_key[study.InternalStudyID] = &study;
    study.ConsultingPhysicians.MakePresent();
  }
  for (const StudyPlayer& player : ReadStudyPlayers(db, keys)) {
    TStudyRecord& study = *by_key.at(player.InternalStudyID);
    if (player.PlayerType == TStudyPlayerType::sptConsultingPhysician) {
      study.ConsultingPhysicians.Add(NameOf(player.Person));
    }
    for (const auto& [type, person] : kStudyRoles) {
      if (type == player.PlayerType) *(study.*person) = NameOf(player.Person);
    }
  }
}

// The studies with this value in the column, in three queries, however many there are.
DetailedStudyRecordArray ReadStudies(DbClient& db, SqlName column, const DbValue& value) {
  DetailedStudyRecordArray studies = ReadAll(db, kStudyRecords, {"WHERE T.%s = ?", column, value});
  if (studies.empty()) return studies;
  const auto priorities = TZRPriorityListModel::Read(*db.Connection());
  for (TStudyRecord& study : studies) {
    study.Priority =
        PriorityToReqProcPriority(priorities.ToWordNumber(std::atoi(study.Priority.c_str())));
  }
  // "+ 0": the few studies are found first, and then their series.
  SeriesRecordArray series =
      ReadAll(db, kSeriesRecords,
              {"JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID + 0 = T.INTERNALSTUDYID WHERE S.%s = ?",
               column, value});
  HandOut(Sorted(std::move(series), &TSeriesRecord::SeriesNumber), &TSeriesRecord::InternalStudyID,
          studies, &TDetailedStudyRecord::InternalStudyID, &TDetailedStudyRecord::Series);
  AddPeople(db, studies);
  return studies;
}

Ref<TDetailedStudyRecord> First(DetailedStudyRecordArray studies) {
  Ref<TDetailedStudyRecord> study;
  if (!studies.empty()) *study = std::move(studies[0]);
  return study;
}

Ref<TDetailedPatientRecord> FindPatient(DbClient& db, const Sql& condition,
                                        PatientContent content) {
  Ref<TDetailedPatientRecord> patient = ReadOne(db, kPatientRecords, condition);
  if (patient && content == PatientContent::WithStudies) {
    patient->Studies = ReadStudies(db, "INTERNALPATIENTID", patient->InternalPatientID);
  }
  return patient;
}

}  // namespace

Ref<TDetailedPatientRecord> ReadPatient(DbClient& db, int internal_patient_id,
                                        PatientContent content) {
  return FindPatient(db, {"WHERE T.INTERNALPATIENTID = ?", internal_patient_id}, content);
}

Ref<TDetailedPatientRecord> ReadPatient(DbClient& db, const std::string& patient_id,
                                        const std::string& issuer, PatientContent content) {
  return FindPatient(
      db,
      {"WHERE T.PATIENTID = STORED_PATIENTID(?) AND T.ISSUEROFPATIENTID = STORED_ISSUER(?)",
       patient_id, issuer},
      content);
}

Ref<TDetailedPatientRecord> ReadPatientOfStudy(DbClient& db, int internal_study_id) {
  return FindPatient(db,
                     {"JOIN PATIENTSTUDY S ON S.INTERNALPATIENTID = T.INTERNALPATIENTID"
                      " WHERE S.INTERNALSTUDYID = ?",
                      internal_study_id},
                     PatientContent::WithStudies);
}

// Images bring names in capitals, and users type them as they are written. The first condition is
// what the index of names can find.
Ref<TDetailedPatientRecord> FindMergeCandidate(DbClient& db, const std::string& patient_id,
                                               const std::string& issuer,
                                               const std::string& last_name,
                                               const std::string& first_name) {
  return FindPatient(
      db,
      {"WHERE T.FAMILYNAME COLLATE UNICODE_CI_AI = ?"
       "  AND UPPER(T.FAMILYNAME) = ? AND UPPER(COALESCE(T.GIVENNAME, '')) = ?"
       "  AND (T.PATIENTID = STORED_PATIENTID(?))"
       "      <> (T.ISSUEROFPATIENTID = STORED_ISSUER(?))",
       last_name, ZRUpperCase(last_name), ZRUpperCase(first_name), patient_id, issuer},
      PatientContent::Alone);
}

Ref<TDetailedStudyRecord> ReadStudy(DbClient& db, int internal_study_id) {
  return First(ReadStudies(db, "INTERNALSTUDYID", internal_study_id));
}

Ref<TDetailedStudyRecord> ReadStudy(DbClient& db, const std::string& study_uid) {
  return First(ReadStudies(db, "STUDYINSTANCEUID", Trim(study_uid)));
}

Ref<TSeriesRecord> ReadSeries(DbClient& db, const std::string& series_uid) {
  return ReadOne(db, kSeriesRecords, {"WHERE T.SERIESINSTANCEUID = ?", series_uid});
}

}  // namespace station
