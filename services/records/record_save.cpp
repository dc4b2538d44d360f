#include "services/records/record_save.h"

#include <algorithm>
#include <utility>

#include "data/dicomtypes/dicom_codes.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "host/exceptions.h"
#include "services/base/rows.h"
#include "services/records/record_read.h"
#include "services/records/record_rules.h"
#include "services/records/record_tables.h"

namespace station {
namespace {

constexpr int kRoutine = 20;

ColumnValues ColumnsOf(const StudyEditor& editor) {
  ColumnValues columns{{"LASTUPDATEUSERSESSIONGUID", editor.session_guid}};
  if (!editor.user_name.empty()) columns.push_back({"LASTUPDATEUSER", editor.user_name});
  return columns;
}

// With the blanks around it.
DbValue AsTyped(const std::string& text) {
  return text.empty() ? DbValue() : DbValue(text);
}

int StatusOrder(DbClient& db, const std::string& status) {
  const Call order(db, "GETSTATUSVALUE", {{"STATUS", status}});
  if (order["STATUSVALUE"].IsNull()) {
    throw EPatStudySeriesRecordService("There is no study status " + status + ".");
  }
  return order["STATUSVALUE"].AsInteger();
}

// Studies that are read together have one status.
void SetStatus(DbClient& db, int study, int status, const StudyEditor& editor) {
  for (const int member : WithGroupedStudies(db, {study})) {
    Execute(db, {"UPDATE PATIENTSTUDY SET STATUSORDER = ?, LASTUPDATEUSER = ?,"
                 "       LASTUPDATEUSERSESSIONGUID = ?"
                 " WHERE INTERNALSTUDYID = ? AND STATUSORDER IS DISTINCT FROM ?",
                 status, editor.user_name, editor.session_guid, member, status});
  }
}

bool IsSameName(const TName& a, const TName& b) {
  return a.LastName == b.LastName && a.FirstName == b.FirstName && a.MiddleName == b.MiddleName &&
         a.NamePrefix == b.NamePrefix && a.NameSuffix == b.NameSuffix;
}

// Whoever stays is left alone: a name doesn't tell which of two namesakes he is.
void SavePeople(DbClient& db, int key, const TStudyRecord& study, const TStudyRecord& stored,
                const StudyEditor& editor) {
  bool has_changed = false;
  for (const auto& [type, person] : kStudyRoles) {
    if (IsSameName(*(study.*person), *(stored.*person))) continue;
    TStudyPlayer player;
    static_cast<TName&>(player) = *(study.*person);
    player.PlayerType = type;
    AssignStudyPlayer(db, player, StudiesSharingPlayer(db, type, {key}));
    has_changed = true;
  }
  if (!std::ranges::equal(study.ConsultingPhysicians, stored.ConsultingPhysicians, IsSameName)) {
    AssignConsultingPhysicians(db, study.ConsultingPhysicians, key);
    has_changed = true;
  }
  if (has_changed) {
    SetStudyTimeStampToNow(db, WithGroupedStudies(db, {key}), editor);
  }
}

// The number of a series that is new in its study. Null, for which the database takes the next one,
// when it has none or another series has the same.
DbValue FreeNumber(DbClient& db, int number, const std::string& study_uid) {
  const bool is_taken = Value<int>(db, {"SELECT 1 FROM GENERALSERIES"
                                        " WHERE STUDYINSTANCEUID = ? AND SERIESNUMBER = ?",
                                        study_uid, number})
                            .has_value();
  return number < 1 || is_taken ? DbValue() : DbValue(number);
}

}  // namespace

int SavePatientRecord(DbClient& db, const TPatientRecord& patient, const StudyEditor& editor) {
  TDetailedPatientRecord row;
  static_cast<TPatientRecord&>(row) = patient;
  row.DateOfBirth = DayNumber(patient.DateOfBirth);
  ColumnValues columns = ColumnsOf(editor);
  columns.push_back({"HOMEPHONE", AsTyped(patient.HomePhone)});
  columns.push_back({"BUSINESSPHONE", AsTyped(patient.BusinessPhone)});
  const int key = patient.InternalPatientID;
  if (key > 0) {
    if (kPatientRecords.Update(db, row, columns)) return key;
    columns.push_back({"INTERNALPATIENTID", key});
  }
  return kPatientRecords.Insert(db, row, columns);
}

int SaveStudyRecord(DbClient& db, const TStudyRecord& study,
                    const Ref<TDetailedStudyRecord>& stored, const StudyEditor& editor) {
  const TDetailedStudyRecord before = stored ? *stored : TDetailedStudyRecord();
  TDetailedStudyRecord row;
  static_cast<TStudyRecord&>(row) = study;
  // Forms without a date send day 0 or 1.
  if (DayNumber(study.StudyDateTime) <= 1) row.StudyDateTime = kNoDate;

  // The words for priorities are fewer than the priorities: a critical finding must stay one.
  ColumnValues columns = ColumnsOf(editor);
  if (!stored || study.Priority != before.Priority) {
    columns.push_back({"PRIORITY", ReqProcPriorityToPriority(study.Priority).value_or(kRoutine)});
  }
  const bool has_new_status = !study.Status.empty() && study.Status != before.Status;
  const int status = has_new_status ? StatusOrder(db, study.Status) : 0;
  int key = study.InternalStudyID;
  if (stored) {
    LockStudies(db, WithGroupedStudies(db, {key}));
    kStudyRecords.Update(db, row, columns);
    if (has_new_status) SetStatus(db, key, status, editor);
  } else {
    if (key > 0) columns.push_back({"INTERNALSTUDYID", key});
    if (has_new_status) columns.push_back({"STATUSORDER", status});
    key = kStudyRecords.Insert(db, row, columns);
  }
  SavePeople(db, key, study, before, editor);
  return key;
}

std::string SaveSeriesRecord(DbClient& db, const TSeriesRecord& series, const StudyEditor& editor) {
  const auto study_uid =
      Value<std::string>(db, {"SELECT STUDYINSTANCEUID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?",
                              series.InternalStudyID});
  if (!study_uid) {
    throw EPatStudySeriesRecordService("Cannot save series record with invalid Internal study ID.");
  }
  const Ref<TSeriesRecord> stored = ReadSeries(db, series.SeriesInstanceUID);
  std::string refusal;
  if (!IsValidSeriesUpdate(stored ? stored->Modality : "", series, refusal)) {
    throw EPatStudySeriesRecordService(refusal);
  }

  TSeriesRecord row = series;
  row.StudyInstanceUID = *study_uid;
  ColumnValues columns = ColumnsOf(editor);
  if (stored && stored->InternalStudyID == series.InternalStudyID) {
    row.InternalSeriesID = stored->InternalSeriesID;
  } else {
    const DbValue number = FreeNumber(db, series.SeriesNumber, *study_uid);
    const Call identity(db, "BI_SERIES_PROC",
                        {{"OLDSERIESUID", Trim(series.SeriesInstanceUID)},
                         {"OLDSERIESNUMBER", number},
                         {"STUDYUID", *study_uid}});
    row.SeriesInstanceUID = identity["SERIESUID"].AsString();
    row.InternalSeriesID = identity["SERIESNUMBER"].AsInteger();
    columns.push_back({"SERIESNUMBER", number});
  }
  if (stored) {
    kSeriesRecords.UpdateWhere(db, row, columns, {"SERIESINSTANCEUID = ?", row.SeriesInstanceUID});
  } else {
    if (series.Contrast < 0) columns.push_back({"CONTRAST", DbValue()});
    kSeriesRecords.Insert(db, row, columns);
  }
  return row.SeriesInstanceUID;
}

}  // namespace station
