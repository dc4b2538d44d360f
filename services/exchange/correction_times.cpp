#include "services/exchange/correction_times.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/import/station_time.h"
#include "foundation/utc_offset.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kReferencedDateTime{0x0040, 0xA13A};
constexpr DcmTagKey kRegisteredRows{0x0040, 0xA30A};  // the sum of their numbers below
constexpr int kPatient = 1, kStudy = 2, kSeries = 4, kVisit = 32;

// As the rows of CORRECTIONTIMES count them, and in the order in which they are told.
constexpr std::pair<int, TDateTime CorrectionTimes::*> kRows[] = {
    {kPatient, &CorrectionTimes::patient},
    {kStudy, &CorrectionTimes::study},
    {kSeries, &CorrectionTimes::series},
    {8, &CorrectionTimes::study_of_series},
    {16, &CorrectionTimes::patient_of_study}};

}  // namespace

bool IsLater(TDateTime time, TDateTime other) {
  return time - other > kMillisecond / 2;
}

CorrectionTimes ReadCorrectionTimes(DbClient& db, const std::string& series) {
  CorrectionTimes times;
  for (OpenQuery row(db, {"SELECT CORRECTEDROW, TIMECORRECTED, ISREGISTERED"
                          " FROM LAST_CORRECTIONS(?)",
                          series});
       row.Fetch();) {
    if (row[0].AsInteger() == kPatient) times.is_patient_registered = row[2].AsBoolean();
    if (row[0].AsInteger() == kStudy) times.is_study_registered = row[2].AsBoolean();
    for (const auto& [number, time] : kRows) {
      if (row[0].AsInteger() == number) times.*time = row[1].AsDateTime();
    }
  }
  // Also where that was before there were other stations.
  if (OpenQuery row(db, {"SELECT P.HL7UPDATED, V.ISCORRECTED, G.ISCORRECTED FROM GENERALSERIES G"
                         " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
                         " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
                         " LEFT JOIN PATIENTVISIT V ON V.INTERNALVISITID = S.INTERNALVISITID"
                         " WHERE G.SERIESINSTANCEUID = ?",
                         series});
      row.Fetch()) {
    times.is_patient_registered |= row[0].AsBoolean();
    times.is_visit_corrected = row[1].AsBoolean();
    times.is_series_corrected = row[2].AsBoolean();
  }
  return times;
}

void NoteCorrectionTimes(DbClient& db, const std::string& series, const CorrectionTimes& times) {
  for (const auto& [number, time] : kRows) {
    if (times.*time <= 0) continue;
    const bool is_registered = (number == kPatient && times.is_patient_registered) ||
                               (number == kStudy && times.is_study_registered);
    Call(db, "NOTE_CORRECTION",
         {{"SERIESINSTANCEUID", series},
          {"CORRECTEDROW", number},
          {"TIMECORRECTED", times.*time},
          {"ISREGISTERED", is_registered ? DbValue("Y") : DbValue()}});
    Call(db, "PASS_CORRECTION_ON", {{"SERIESINSTANCEUID", series}, {"CORRECTEDROW", number}});
  }
}

void WriteCorrectionTimes(const CorrectionTimes& times, TZRDicomObject& info) {
  std::vector<std::string> texts;
  for (const auto& [number, time] : kRows) {
    const TDateTime value = times.*time;
    texts.push_back(value > 0 ? ConvertDateTimeToDicomDTForBias(GetLocalUTCOffset(value), 0, value)
                              : "");
  }
  info.DicomInfo().SetTagStr(kReferencedDateTime, JoinValues(texts));
  info.DicomInfo().SetTagInt(kRegisteredRows, (times.is_patient_registered ? kPatient : 0) +
                                                  (times.is_study_registered ? kStudy : 0) +
                                                  (times.is_series_corrected ? kSeries : 0) +
                                                  (times.is_visit_corrected ? kVisit : 0));
}

CorrectionTimes ToldCorrectionTimes(const TZRDicomObject& info) {
  CorrectionTimes times;
  if (info.DicomInfo().TagExists(kReferencedDateTime)) {
    const std::vector<std::string> texts = info.DicomInfo().GetTagStrArray(kReferencedDateTime);
    for (std::size_t i = 0; i < std::min(texts.size(), std::size(kRows)); ++i) {
      const auto value = texts[i].empty() ? std::nullopt : ConvertDicomDTToDateTime(texts[i], 0);
      if (value) times.*kRows[i].second = LocalTimeFromUTC(*value);
    }
    times.is_registration_told = info.DicomInfo().TagExists(kRegisteredRows);
    const int registered = info.DicomInfo().GetTagIS(kRegisteredRows);
    times.is_patient_registered = (registered & kPatient) != 0;
    times.is_study_registered = (registered & kStudy) != 0;
    times.is_series_corrected = (registered & kSeries) != 0;
    times.is_visit_corrected = (registered & kVisit) != 0;
    return times;
  }
  // Earlier versions tell one time, for the rows of which they give values that none of them lacks.
  const TDateTime made = TimeOfRevision(info.SeriesObjectAttribute).value_or(0);
  if (!info.PatientAttribute.PatientsName().empty()) times.patient = made;
  if (!info.StudyAttribute.StudyID().empty()) times.study = made;
  if (!info.SeriesAttribute.Modality().empty()) times.series = made;
  if (times.patient > 0 && times.study > 0 && times.series > 0) {
    times.study_of_series = times.patient_of_study = made;
  }
  return times;
}

}  // namespace station
