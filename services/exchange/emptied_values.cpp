#include "services/exchange/emptied_values.h"

#include <algorithm>
#include <array>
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
    JOIN EMPTIEDCOLUMNS E
      ON E.CORRECTEDROW = 1 AND E.ROWKEY = CAST(S.INTERNALPATIENTID AS VARCHAR(64))
      OR E.CORRECTEDROW = 2 AND E.ROWKEY = CAST(S.INTERNALSTUDYID AS VARCHAR(64))
      OR E.CORRECTEDROW = 4 AND E.ROWKEY = G.SERIESINSTANCEUID
   WHERE G.SERIESINSTANCEUID = ?)";

constexpr SqlName kOfPatient[] = {"ADDRESS",       "CITY",      "STATE",         "ZIPCODE",
                                  "COUNTRY",       "HOMEPHONE", "BUSINESSPHONE", "EMAIL",
                                  "LANGUAGE",      "ETHNICITY", "SMOKINGSTATUS", "SSN",
                                  "ACCOUNTNUMBER", "NOTES",     "BIRTHDATE",     "SEX"};
constexpr SqlName kOfStudy[] = {
    "STUDYDESCRIPTION",  "INSTITUTIONNAME", "REQPROCEDUREID", "PATLOCDESC", "PATLOCROOMDESC",
    "SCHEDULEDEXAMROOM", "COMMENTS",        "CLINICALNOTES",  "SYMPTOM",    "SUSPECTEDDIAGNOSIS"};
// By PLAYERTYPE.
constexpr SqlName kPeopleOfStudy[] = {"1", "2", "3"};
constexpr SqlName kOfSeries[] = {"SERIESDESCRIPTION", "BODYPARTEXAMINED", "LATERALITY"};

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
    {&ParentRows::study, &CorrectionTimes::study, kPeopleOfStudy, "STUDYPLAYERLIST",
     "INTERNALSTUDYID"},
    {&ParentRows::series, &CorrectionTimes::series, kOfSeries, "GENERALSERIES",
     "SERIESINSTANCEUID"}};

void Empty(DbClient& db, const EmptiedRow& row, SqlName column, const DbValue& key) {
  if (row.columns.data() == kPeopleOfStudy) {
    Execute(db,
            {"DELETE FROM %s WHERE %s = ? AND PLAYERTYPE = %s", row.table, row.key, key, column});
  } else {
    Execute(db, {"UPDATE %s SET %s = NULL WHERE %s = ? AND %s IS NOT NULL", row.table, column,
                 row.key, key, column});
  }
}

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
  OpenQuery stored(db, {"SELECT S.INTERNALPATIENTID, S.INTERNALSTUDYID"
                        " FROM GENERALSERIES G JOIN PATIENTSTUDY S"
                        " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?",
                        series});
  if (!stored.Fetch()) return;
  const int patient = stored[0].AsInteger(), study = stored[1].AsInteger();
  stored.Close();
  const std::array<DbValue, std::size(kRows)> keys{patient, study, study, series};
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
      Empty(db, row, *column, keys[i]);
    }
  }
}

}  // namespace station
