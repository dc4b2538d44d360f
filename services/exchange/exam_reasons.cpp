#include "services/exchange/exam_reasons.h"

#include "data/access/or_null.h"
#include "dicom/import/emptied_columns.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kSymptom{0x0040, 0x1400}, kDiagnosis{0x0040, 0x2400};
constexpr EmptiedColumn kReasons[] = {{"SYMPTOM", kSymptom}, {"SUSPECTEDDIAGNOSIS", kDiagnosis}};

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
  for (const auto& [column, tag] : kReasons) {
    Execute(db, {"UPDATE PATIENTSTUDY S SET %s = ? WHERE %s IS NULL AND S.INTERNALSTUDYID ="
                 " (SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?)"
                 " AND NOT EXISTS(SELECT 1 FROM EMPTIEDCOLUMNS WHERE CORRECTEDROW = 2"
                 " AND ROWKEY = CAST(S.INTERNALSTUDYID AS VARCHAR(64)) AND COLUMNNAME = ?)",
                 column, OrNull(told.GetTagStr(tag)), column, series, std::string(column.Text())});
  }
}

}  // namespace station
