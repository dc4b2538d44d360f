#include "services/exchange/emptied_values.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "data/access/dicom_rows.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/companions.h"
#include "dicom/import/emptied_columns.h"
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
      OR E.CORRECTEDROW = 32 AND E.ROWKEY = CAST(S.INTERNALVISITID AS VARCHAR(64))
   WHERE G.SERIESINSTANCEUID = ?)";

// By PLAYERTYPE. The last one stands for all consulting physicians.
constexpr EmptiedColumn kPeopleOfStudy[] = {{"1", {0x0008, 0x0090}},
                                            {"2", {0x0008, 0x1050}},
                                            {"3", {0x0008, 0x1070}},
                                            {"5", {0x0008, 0x1048}}};
constexpr int kConsultingPhysician = 5;

// By their tables.
constexpr EmptiedColumn kCodesOfStudy[] = {{"STUDYTOPROCEDURECODEMAP", {0x0008, 0x1032}},
                                           {"STUDYTODIAGNOSISMAP", {0x0008, 0x1084}}};

struct EmptiedRow {
  int number;  // as CORRECTEDROW
  bool ParentRows::*taken;
  TDateTime CorrectionTimes::*corrected;
  std::span<const EmptiedColumn> columns;
  SqlName table, key;
};
const EmptiedRow kRows[] = {{1, &ParentRows::patient, &CorrectionTimes::patient, kEmptiedOfPatient,
                             "PATIENTMODULE", "INTERNALPATIENTID"},
                            {2, &ParentRows::study, &CorrectionTimes::study, kEmptiedOfStudy,
                             "PATIENTSTUDY", "INTERNALSTUDYID"},
                            {2, &ParentRows::study, &CorrectionTimes::study, kPeopleOfStudy,
                             "STUDYPLAYERLIST", "INTERNALSTUDYID"},
                            {2, &ParentRows::study, &CorrectionTimes::study, kCodesOfStudy,
                             "PATIENTSTUDY", "INTERNALSTUDYID"},
                            {4, &ParentRows::series, &CorrectionTimes::series, kEmptiedOfSeries,
                             "GENERALSERIES", "SERIESINSTANCEUID"},
                            {kVisitRow, &ParentRows::study, &CorrectionTimes::study,
                             kEmptiedOfVisit, "PATIENTVISIT", "INTERNALVISITID"}};

// Those whom the other station still names stay.
bool RemovePeople(DbClient& db, const DbValue& study, int type, const TZRDicomObject& info) {
  std::vector<std::string> others;
  if (type == kConsultingPhysician) others = info.StudyAttribute.ConsultingPhysicianNameList();
  bool is_changed = false;
  for (DbRow& player : DbRow::List(*db.Connection(), tables::kStudyPlayer,
                                   "INTERNALSTUDYID = :STUDY", {{"STUDY", study}})) {
    const auto is_named = [&](const std::string& name) {
      return IsPlayerNamed(*db.Connection(), player, TZRDicomName::FromStoredName(name));
    };
    if (std::min<int>(player.AsInteger("PLAYERTYPE"), kConsultingPhysician) != type ||
        std::ranges::any_of(others, is_named)) {
      continue;
    }
    player.Delete();
    player.Post();
    is_changed = true;
  }
  return is_changed;
}

void Empty(DbClient& db, const EmptiedRow& row, SqlName column, const DbValue& key,
           const TZRDicomObject& info) {
  bool is_changed = false;
  if (row.columns.data() == kPeopleOfStudy) {
    is_changed = RemovePeople(db, key, std::stoi(std::string(column.Text())), info);
  } else if (row.columns.data() == kCodesOfStudy) {
    is_changed = Execute(db, {"DELETE FROM %s WHERE %s = ?", column, row.key, key}) > 0;
  } else {
    Execute(db, {"UPDATE %s SET %s = NULL WHERE %s = ? AND %s IS NOT NULL", row.table, column,
                 row.key, key, column});
  }
  // Also where it was empty: images of the study that the other station lacks may still bring it.
  Call(db, "NOTE_EMPTIED",
       {{"CORRECTEDROW", row.number},
        {"ROWKEY", key},
        {"COLUMNNAME", std::string(column.Text())},
        {"WASEMPTY", false},
        {"ISEMPTY", true}});
  if (!is_changed) return;
  // Forms that are open and images that were read before still name them.
  Execute(db, {"UPDATE PATIENTSTUDY SET LASTUPDATEUSER = 'SYSTEM', CHANGEDBYSESSION = NULL"
               " WHERE INTERNALSTUDYID = ?",
               key});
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

void RemoveEmptiedValues(DbClient& db, const std::string& series, TZRDicomObject& object) {
  for (OpenQuery emptied(db, BoundSql{kEmptiedSql, {series}}); emptied.Fetch();) {
    const std::string name = emptied[0].AsString();
    if (name == "SSN") {
      RemoveSocialSecurityNumber(object.PatientAttribute);
      continue;
    }
    for (const EmptiedRow& row : kRows) {
      for (const EmptiedColumn& column : row.columns) {
        if (column.name.Text() != name) continue;
        RemoveCompanions(object.DicomInfo(), column.tag, "");
        object.DicomInfo().RemoveTag(column.tag);
      }
    }
  }
}

void TakeEmptiedValues(DbClient& db, const std::string& series, const TZRDicomObject& info,
                       const CorrectionTimes& known, const ParentRows& taken) {
  if (!info.DicomInfo().TagExists(kTextValue)) return;
  const CorrectionTimes told = ToldCorrectionTimes(info);
  OpenQuery stored(db, {"SELECT S.INTERNALPATIENTID, S.INTERNALSTUDYID, S.INTERNALVISITID"
                        " FROM GENERALSERIES G JOIN PATIENTSTUDY S"
                        " ON S.INTERNALSTUDYID = G.INTERNALSTUDYID WHERE G.SERIESINSTANCEUID = ?",
                        series});
  if (!stored.Fetch()) return;
  const int patient = stored[0].AsInteger(), study = stored[1].AsInteger();
  const DbValue visit = stored[2].AsValue();
  stored.Close();
  const std::array<DbValue, std::size(kRows)> keys{patient, study, study, study, series, visit};
  for (const std::string& text : SplitValues(info.DicomInfo().GetTagStr(kTextValue))) {
    const std::size_t end = text.find('=');
    if (end == text.npos) continue;
    const auto time = ConvertDicomDTToDateTime(text.substr(end + 1), 0);
    for (std::size_t i = 0; time && i < keys.size(); ++i) {
      const EmptiedRow& row = kRows[i];
      const auto column = std::ranges::find(row.columns, text.substr(0, end),
                                            [](const auto& each) { return each.name.Text(); });
      const TDateTime last = std::max(LocalTimeFromUTC(*time), told.*row.corrected);
      if (column == row.columns.end() || !(taken.*row.taken) ||
          !IsLater(last, known.*row.corrected)) {
        continue;
      }
      Empty(db, row, column->name, keys[i], info);
    }
  }
}

}  // namespace station
