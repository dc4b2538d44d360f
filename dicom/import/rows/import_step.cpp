#include "dicom/import/rows/import_step.h"

#include <algorithm>

#include "data/access/dicom_rows.h"
#include "data/access/or_null.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/import/emptied_columns.h"
#include "foundation/dates.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"

namespace station {

Precedence ImportStep::Compare(const DbRow& row, const char* time_stamp) const {
  const bool is_newer =
      !arrival_.TrustsDatabase() && arrival_.IsNewer(found_.told, row.AsDateTime(time_stamp));
  return is_newer ? kObjectFirst : kRowFirst;
}

bool ImportStep::IsCorrected(int row, const char* owner, const DbValue& key) const {
  if (!arrival_.options.is_copy) return false;
  DbStatement corrected(connection_,
                        std::string("SELECT FIRST 1 1 FROM PATIENTSTUDY S JOIN GENERALSERIES G"
                                    " ON G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                                    " JOIN CORRECTIONTIMES C"
                                    " ON C.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                                    " WHERE C.CORRECTEDROW = :CORRECTEDROW AND ") +
                            owner + " = :OWNER");
  corrected.Open({{"CORRECTEDROW", row}, {"OWNER", key}});
  return corrected.Fetch();
}

// Every object of a device asks. With a join, the database may begin with the corrections of all
// series.
bool ImportStep::IsRegisteredElsewhere(int row, const char* owner, const DbValue& key) const {
  DbStatement registered(connection_,
                         std::string("SELECT FIRST 1 1 FROM PATIENTSTUDY S WHERE ") + owner +
                             " = :OWNER AND EXISTS(SELECT 1 FROM GENERALSERIES G"
                             " WHERE G.INTERNALSTUDYID = S.INTERNALSTUDYID"
                             " AND EXISTS(SELECT 1 FROM CORRECTIONTIMES C"
                             " WHERE C.SERIESINSTANCEUID = G.SERIESINSTANCEUID"
                             " AND C.CORRECTEDROW = :CORRECTEDROW AND C.ISREGISTERED = 'Y'))");
  registered.Open({{"OWNER", key}, {"CORRECTEDROW", row}});
  return registered.Fetch();
}

bool ImportStep::IsDocument() const {
  static constexpr std::string_view kDocuments[] = {"AU", "DOC", "HC", "KO", "PR", "SR"};
  return std::ranges::count(kDocuments, object_.SeriesAttribute.Modality()) > 0;
}

bool ImportStep::TellsDose() const {
  static constexpr std::string_view kDoseReports[] = {"1.2.840.10008.5.1.4.1.1.88.67",
                                                      "1.2.840.10008.5.1.4.1.1.88.76"};
  return std::ranges::count(kDoseReports, object_.SeriesObjectAttribute.SOPClassUID()) > 0;
}

bool ImportStep::RepeatsWhatWasShown() const {
  return !arrival_.options.process_all && (arrival_.options.is_from_reader || IsDocument());
}

bool ImportStep::HasNewOffset(const DbRow& study) const {
  return found_.study && StudyUTCOffset(*found_.study) != StudyUTCOffset(study);
}

void ImportStep::KeepEmptied(int row, const DbValue& key) {
  if (arrival_.options.process_all) return;
  emptied_row_ = row;
  emptied_key_ = key;
  emptied_.reset();
}

bool ImportStep::IsEmptied(const std::string& column) const {
  if (emptied_row_ == 0) return false;
  if (!emptied_) emptied_ = FindEmptiedColumns(connection_, emptied_row_, emptied_key_);
  return std::ranges::count(*emptied_, column) > 0;
}

bool ImportStep::IsOfJoinedExam(const DbRow& study) const {
  if (arrival_.options.process_all || found_.exam_uid == study.AsString("STUDYINSTANCEUID")) {
    return false;
  }
  DbStatement joined(connection_,
                     "SELECT FIRST 1 1 FROM GENERALSERIES"
                     " WHERE INTERNALSTUDYID = :STUDY AND FIRSTSTUDYINSTANCEUID = :UID");
  joined.Open({{"STUDY", study.AsInteger("INTERNALSTUDYID")}, {"UID", found_.exam_uid}});
  return joined.Fetch();
}

bool ImportStep::AwaitsVisit() const {
  return found_.study && !found_.is_study_given && !arrival_.TrustsDatabase() &&
         found_.study->AsString("HL7UPDATED") != "Y" &&
         found_.study->AsString("ISVISITCHOSEN") != "Y" && !HasImages(connection_, *found_.study);
}

bool ImportStep::RowWins(const DbRow& row, const char* column, Precedence precedence) const {
  return !precedence.row_may_change ||
         (!precedence.object_wins && (!row.IsNull(column) || IsEmptied(column)));
}

bool ImportStep::Exchange(DbRow& row, const char* column, std::string& value,
                          Precedence precedence) const {
  if (value.empty() && row.IsNull(column)) return false;
  if (!RowWins(row, column, precedence) && row.AssignFieldValue(column, value)) return false;
  std::string stored = row.AsString(column);
  if (stored.empty() || stored == value || stored == row.Fit(column, value)) return false;
  value = std::move(stored);
  return true;
}

void ImportStep::Exchange(DbRow& row, const char* column, Text& attribute, Precedence precedence) {
  std::string value = attribute();
  if (Exchange(row, column, value, precedence)) changes_.Set(attribute, value);
}

void ImportStep::ExchangeTime(DbRow& row, const char* column, std::optional<int> utc_offset,
                              Text& date, Text& time, Precedence precedence) {
  const int object_offset = GetTimeBiasInt(object_.SeriesObjectAttribute.UTCOffset());
  // Many objects tell the day only, which is stored as its midnight. That is no other time.
  const std::optional<TDateTime> own =
      arrival_.Time(date, time, time().empty() ? object_offset : utc_offset);
  const TDateTime stored = row.AsDateTime(column);
  const TDateTime day = DayNumber(stored);
  if (own && precedence.row_may_change && DayNumber(*own) == day && !arrival_.options.process_all) {
    const bool is_gap = !IsNewer(stored, day) && row.AsString("ISCORRECTED") != "Y";
    precedence.object_wins = IsNewer(*own, day) && (precedence.object_wins || is_gap);
  }
  if (own && !RowWins(row, column, precedence)) return row.AssignFieldDateTime(column, *own);
  if (row.IsNull(column)) return;
  if (own && !IsNewer(*own, stored) && !IsNewer(stored, *own)) return;
  const int row_offset = utc_offset.value_or(GetLocalUTCOffset(stored));
  changes_.Set(date, ConvertDateTimeToDicomDAForBias(row_offset, object_offset, stored));
  changes_.Set(time, ConvertDateTimeToDicomTMForBias(row_offset, object_offset, stored));
}

void ImportStep::LockPatient(int patient) const {
  DbStatement lock(connection_,
                   "SELECT 1 FROM PATIENTMODULE WHERE INTERNALPATIENTID = :PATIENT WITH LOCK");
  lock.Open({{"PATIENT", patient}});
  lock.Fetch();
}

void ImportStep::Post(DbRow& row) {
  if (!row.IsModified()) return;
  row.Set("LASTUPDATEUSER", arrival_.user_name);
  row.Set("CHANGEDBYSESSION", Changer());
  row.Post();
}

DbValue ImportStep::Changer() const {
  const ImportOptions& options = arrival_.options;
  // What receives images for the station may have logged in as a user.
  const bool is_sent = arrival_.station.AETitle.empty()
                           ? options.session_guid.empty() && options.save_user.empty()
                           : !arrival_.station.IsStandIn;
  const bool is_users = options.is_from_reader || options.process_all;
  return is_sent && !is_users ? DbValue("STATION") : OrNull(options.session_guid);
}

int StudyUTCOffset(const DbRow& study) {
  if (!study.IsNull("UTCOFFSET")) return study.AsInteger("UTCOFFSET");
  return study.IsNull("STUDYDATETIME") ? GetLocalUTCOffset()
                                       : GetLocalUTCOffset(study.AsDateTime("STUDYDATETIME"));
}

}  // namespace station
