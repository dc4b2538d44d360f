#include "services/exchange/exam_reasons.h"

#include <algorithm>

#include "data/access/or_null.h"
#include "dicom/import/emptied_columns.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kSymptom{0x0040, 0x1400}, kDiagnosis{0x0040, 0x2400};

}  // namespace

void WriteReasons(DbClient& db, const std::string& series, TZRDicomObject& info) {
  OpenQuery row(db, {"SELECT S.SYMPTOM, S.SUSPECTEDDIAGNOSIS FROM GENERALSERIES G"
                     " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
                     " WHERE G.SERIESINSTANCEUID = ?",
                     series});
  if (!row.Fetch() || (row[0].IsNull() && row[1].IsNull())) return;
  info.DicomInfo().SetTagStr(kSymptom, row[0].AsString());
  info.DicomInfo().SetTagStr(kDiagnosis, row[1].AsString());
}

void TakeReasons(DbClient& db, const std::string& series, TZRDicomObject& info) {
  const TDicomInfo& told = info.DicomInfo();
  if (!told.TagExists(kSymptom)) return;  // earlier versions don't tell
  info.StudyAttribute.SetSuspectedDiagnosis("");
  // An image may have brought the symptom as the diagnosis.
  Execute(db,
          "UPDATE PATIENTSTUDY SET SYMPTOM = COALESCE(:SYMPTOM, SYMPTOM),"
          " SUSPECTEDDIAGNOSIS = COALESCE(:DIAGNOSIS, NULLIF(SUSPECTEDDIAGNOSIS, :SYMPTOM))"
          " WHERE INTERNALSTUDYID ="
          " (SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = :SERIES)",
          {{"SYMPTOM", OrNull(told.GetTagStr(kSymptom))},
           {"DIAGNOSIS", OrNull(told.GetTagStr(kDiagnosis))},
           {"SERIES", series}});
}

void CompleteReasons(DbClient& db, const std::string& series, TZRDicomObject& info) {
  const TDicomInfo& told = info.DicomInfo();
  if (!told.TagExists(kSymptom)) return;
  info.StudyAttribute.SetSuspectedDiagnosis("");
  const int study =
      Value<int>(db,
                 {"SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?", series})
          .value_or(0);
  const auto emptied = FindEmptiedColumns(*db.Connection(), 2, study);
  const auto value = [&](const char* column, DcmTagKey tag) {
    return std::ranges::count(emptied, column) > 0 ? DbValue() : OrNull(told.GetTagStr(tag));
  };
  Execute(db,
          "UPDATE PATIENTSTUDY SET SYMPTOM = COALESCE(SYMPTOM, :SYMPTOM),"
          " SUSPECTEDDIAGNOSIS = COALESCE(NULLIF(SUSPECTEDDIAGNOSIS, :SYMPTOM), :DIAGNOSIS)"
          " WHERE INTERNALSTUDYID = :STUDY"
          " AND (SYMPTOM IS DISTINCT FROM COALESCE(SYMPTOM, :SYMPTOM) OR SUSPECTEDDIAGNOSIS"
          " IS DISTINCT FROM COALESCE(NULLIF(SUSPECTEDDIAGNOSIS, :SYMPTOM), :DIAGNOSIS))",
          {{"SYMPTOM", value("SYMPTOM", kSymptom)},
           {"DIAGNOSIS", value("SUSPECTEDDIAGNOSIS", kDiagnosis)},
           {"STUDY", study}});
}

}  // namespace station
