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
  OpenQuery row(db, {"SELECT S.INTERNALSTUDYID, S.SYMPTOM, S.SUSPECTEDDIAGNOSIS"
                     " FROM GENERALSERIES G"
                     " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
                     " WHERE G.SERIESINSTANCEUID = ?",
                     series});
  if (!row.Fetch()) return;
  const int study = row[0].AsInteger();
  const std::string symptom = row[1].AsString(), diagnosis = row[2].AsString();
  const auto emptied = FindEmptiedColumns(*db.Connection(), 2, study);
  const auto complete = [&](const std::string& here, const char* column, DcmTagKey tag) {
    return here.empty() && std::ranges::count(emptied, column) == 0 ? told.GetTagStr(tag) : here;
  };
  const std::string new_symptom = complete(symptom, "SYMPTOM", kSymptom);
  // An image may have brought the symptom as the diagnosis.
  const bool is_symptom = symptom.empty() && diagnosis == new_symptom;
  const std::string new_diagnosis =
      complete(is_symptom ? "" : diagnosis, "SUSPECTEDDIAGNOSIS", kDiagnosis);
  if (new_symptom == symptom && new_diagnosis == diagnosis) return;
  Execute(db, {"UPDATE PATIENTSTUDY SET SYMPTOM = ?, SUSPECTEDDIAGNOSIS = ?"
               " WHERE INTERNALSTUDYID = ?",
               OrNull(new_symptom), OrNull(new_diagnosis), study});
}

}  // namespace station
