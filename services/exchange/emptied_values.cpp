#include "services/exchange/emptied_values.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "data/dicomtypes/dicom_dates.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr DcmTagKey kTextValue{0x0040, 0xA160};

constexpr const char* kEmptiedSql = R"(
  SELECT E.COLUMNNAME, E.TIMEEMPTIED
    FROM GENERALSERIES G
    JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
    JOIN EMPTIEDVALUES E
      ON E.CORRECTEDROW = 1 AND E.ROWKEY = S.INTERNALPATIENTID
      OR E.CORRECTEDROW = 2 AND E.ROWKEY = S.INTERNALSTUDYID
      OR E.CORRECTEDROW = 4 AND E.ROWKEY = G.INTERNALSERIESID
   WHERE G.SERIESINSTANCEUID = ?)";

constexpr SqlName kOfPatient[] = {"ADDRESS",       "CITY",      "STATE",         "ZIPCODE",
                                  "COUNTRY",       "HOMEPHONE", "BUSINESSPHONE", "EMAIL",
                                  "LANGUAGE",      "ETHNICITY", "SMOKINGSTATUS", "SSN",
                                  "ACCOUNTNUMBER", "NOTES",     "BIRTHDATE",     "SEX"};
constexpr SqlName kOfStudy[] = {"STUDYDESCRIPTION", "INSTITUTIONNAME",   "PATLOCDESC",
                                "PATLOCROOMDESC",   "SCHEDULEDEXAMROOM", "COMMENTS",
                                "CLINICALNOTES",    "SYMPTOM",           "SUSPECTEDDIAGNOSIS"};
constexpr SqlName kOfSeries[] = {"SERIESDESCRIPTION", "BODYPARTEXAMINED", "LATERALITY"};

// In the order in which their keys are read.
struct EmptiedRow {
  bool ParentRows::*taken;
  TDateTime CorrectionTimes::*corrected;
  std::span<const SqlName> columns;
  SqlName table, key;
};
const EmptiedRow kRows[] = {
    {&ParentRows::patient, &CorrectionTimes::patient, kOfPatient, "PATIENTMODULE",
     "INTERNALPATIENTID"},
    {&ParentRows::study, &CorrectionTimes::study, kOfStudy, "PATIENTSTUDY", "INTERNALSTUDYID"},
    {&ParentRows::series, &CorrectionTimes::series, kOfSeries, "GENERALSERIES",
     "INTERNALSERIESID"}};

}  // namespace

void WriteEmptiedValues(DbClient& db, const std::string& series, TZRDicomObject& info) {
  std::vector<std::string> names;
  for (OpenQuery row(db, BoundSql{kEmptiedSql, {series}}); row.Fetch();) {
    const TDateTime time = row[1].AsDateTime();
    names.push_back(row[0].AsString() + "=" +
                    ConvertDateTimeToDicomDTForBias(GetLocalUTCOffset(time), 0, time));
  }
  if (!names.empty()) info.DicomInfo().SetTagStr(kTextValue, JoinValues(names));
}

void TakeEmptiedValues(DbClient& db, const std::string& series, const TZRDicomObject& info,
                       const CorrectionTimes& known, const ParentRows& taken) {
  if (!info.DicomInfo().TagExists(kTextValue)) return;
  OpenQuery stored(db, {"SELECT S.INTERNALPATIENTID, S.INTERNALSTUDYID, G.INTERNALSERIESID"
                        " FROM GENERALSERIES G JOIN PATIENTSTUDY S"
                        " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?",
                        series});
  if (!stored.Fetch()) return;
  const std::array<std::int64_t, 3> keys{stored[0].AsInteger(), stored[1].AsInteger(),
                                         stored[2].AsInteger()};
  stored.Close();
  for (const std::string& text : SplitValues(info.DicomInfo().GetTagStr(kTextValue))) {
    const std::size_t end = text.find('=');
    if (end == text.npos) continue;
    const auto time = ConvertDicomDTToDateTime(text.substr(end + 1), 0);
    for (std::size_t i = 0; time && i < keys.size(); ++i) {
      const EmptiedRow& row = kRows[i];
      const auto column = std::ranges::find(row.columns, text.substr(0, end), &SqlName::Text);
      if (column == row.columns.end() || !(taken.*row.taken) ||
          !IsLater(LocalTimeFromUTC(*time), known.*row.corrected)) {
        continue;
      }
      Execute(db, {"UPDATE %s SET %s = NULL WHERE %s = ? AND %s IS NOT NULL", row.table, *column,
                   row.key, keys[i], *column});
    }
  }
}

}  // namespace station
