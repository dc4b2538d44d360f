#include "services/records/study_groups.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <optional>

#include "database/connection/post_result.h"
#include "dicom/import/import_manager.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "platform/rpc/exceptions.h"
#include "services/base/report_conditions.h"
#include "services/base/updated_message.h"
#include "services/exchange/document_copies.h"
#include "services/reports/signing.h"
#include "services/reports/stored_report.h"

namespace station {
namespace {

// What callers know the refusals by.
constexpr int kStudyUpdated = 24;
constexpr int kStudyGone = 25;

// Reports and documents.
constexpr const char* kReportsSql = R"(
SELECT O.SOPINSTANCEUID
  FROM GENERALSERIES G
  JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
  LEFT JOIN SROBJECTS R ON R.SOPINSTANCEUID = O.SOPINSTANCEUID
  LEFT JOIN PDFOBJECTS P ON P.SOPINSTANCEUID = O.SOPINSTANCEUID
 WHERE COALESCE(R.ISPATIENTLEVELDOCUMENT, P.ISPATIENTLEVELDOCUMENT) = 'N'
   AND %s AND %s AND %s AND %s AND G.INTERNALSTUDYID IN %s)";

bool HasImages(DbClient& db, int study) {
  return Value<int>(db, {"SELECT 1 FROM RDB$DATABASE WHERE HAS_IMAGES(?)", study}).has_value();
}

// Returns the status that a change brings, if it is one.
std::optional<int> NewStatus(const ColumnValue& change) {
  const auto* const status = std::get_if<std::int64_t>(&change.value.Get());
  if (change.column.Text() != "STATUSORDER" || !status) return std::nullopt;
  return static_cast<int>(*status);
}

}  // namespace

bool IsStudyUnchanged(DbClient& db, int study, int known_version, const std::string& session_guid,
                      TDBPostResultInfo& result) {
  OpenQuery stored(db, {"SELECT STUDYVERSION, ACCESSIONNUMBER, LASTUPDATEUSERSESSIONGUID"
                        " FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?",
                        study});
  if (!stored.Fetch()) {
    Refuse(result, kStudyGone, "The study has been deleted or merged.");
    return false;
  }
  if (stored["STUDYVERSION"].AsInteger() > known_version &&
      stored["LASTUPDATEUSERSESSIONGUID"].AsString() != session_guid) {
    Refuse(result, kStudyUpdated,
           StudyUpdatedMessage(db, study, stored["ACCESSIONNUMBER"].AsString(), known_version));
    return false;
  }
  return true;
}

void LeaveGroupIfGivenUp(DbClient& db, const IntArray& studies, const ColumnValue& change) {
  const auto& settings = Configuration().System();
  const auto status = NewStatus(change);
  if (status != settings.CancelledStatusValue.GetValue() &&
      status != settings.ExamDisContinuedStatusValue.GetValue()) {
    return;
  }
  for (const int study : studies) {
    const auto made = Column<IntArray>(
        db, {"SELECT MEMBER FROM READ_TOGETHER(?) WHERE HAS_IMAGES(MEMBER)", study});
    if (std::ranges::any_of(made, [&](int member) { return studies.IndexOf(member) < 0; })) {
      Call(db, "SPLIT_STUDYGROUP", {{"STUDY", study}});
    }
  }
}

IntArray ChangeStudies(DbClient& db, const IntArray& studies, const ColumnValue& change,
                       const StudyEditor& editor, ChangeTo to) {
  RequireChangeScope(db);
  const bool is_step_back =
      to == ChangeTo::Value &&
      NewStatus(change).value_or(1 << 30) < Configuration().System().StudyCompleteStatus.GetValue();
  if (is_step_back) LeaveGroupIfGivenUp(db, studies, change);
  const SqlName differs = to == ChangeTo::Value ? SqlName("IS DISTINCT FROM") : SqlName("<");
  IntArray changed;
  for (const int study : WithGroupedStudies(db, studies)) {
    if (is_step_back && studies.IndexOf(study) < 0 && HasImages(db, study)) continue;
    if (Execute(db, {"UPDATE PATIENTSTUDY SET %s = ?, LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
                     " WHERE INTERNALSTUDYID = ? AND %s %s ?",
                     change.column, change.value, editor.user_name, editor.session_guid, study,
                     change.column, differs, change.value}) > 0) {
      changed.push_back(study);
    }
  }
  return changed;
}

void ShareWithGroup(DbClient& db, int study, const StudyEditor& editor, bool has_joined) {
  const IntArray group = WithGroupedStudies(db, {study});
  if (group.size() < 2) return;
  const auto share = [&](SqlName column, const Sql& of_all, ChangeTo to) {
    if (const auto value = Value<int>(
            db,
            {"SELECT %s FROM PATIENTSTUDY WHERE INTERNALSTUDYID IN %s", of_all, InList(group)})) {
      ChangeStudies(db, {study}, {column, *value}, editor, to);
    }
  };
  // While images arrive for one of them, the others wait as they are: nobody would tell them of the
  // end if they had left the group by then. What was made and is to be read or amended still is if
  // it is only compared with a prior.
  const auto& settings = Configuration().System();
  const int highest = settings.ReadStatusValueHigh.GetValue();
  share(
      "STATUSORDER",
      {"NULLIF(IIF(MAX(IIF(STATUSORDER <= ? AND (STATUSORDER >= ? OR HAS_IMAGES(INTERNALSTUDYID)),"
       " 1, 0)) = 1, MAX(IIF(STATUSORDER <= ?, STATUSORDER, NULL)), MAX(STATUSORDER)), ?)",
       highest, settings.StudyCompleteStatus.GetValue(), highest,
       settings.TransmitionInProgressStatusValue.GetValue()},
      ChangeTo::AtLeastValue);
  WaitIfToBeAmended(db, study);
  share("PRIORITY", {"MIN(PRIORITY)"}, ChangeTo::Value);
  const int first = FirstOfGroup(db, study);
  std::vector<StudyPlayer> players = ReadStudyPlayers(db, {first});
  if (first != study) std::ranges::copy(ReadStudyPlayers(db, {study}), std::back_inserter(players));
  const auto share_player = [&](TStudyPlayerType type) {
    TStudyPlayer shared;
    int user = -1;  // a name doesn't tell two namesakes apart
    std::optional<int> facility;
    const auto player = std::ranges::find(players, type, &StudyPlayer::PlayerType);
    if (player != players.end()) {
      static_cast<TName&>(shared) = NameOf(player->Person);
      user = player->Person.UserID;
      facility = Value<int>(db, {"SELECT INTERNALFACILITYID FROM STUDYPLAYERLIST"
                                 " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?",
                                 player->InternalStudyID, type});
    }
    shared.PlayerType = type;
    AssignStudyPlayer(db, shared, group, user, facility.value_or(0));
  };
  ChangePeople(db, group, editor, [&] {
    share_player(TStudyPlayerType::sptReadingPhysician);
    share_player(TStudyPlayerType::sptTranscriptionist);
  });
  if (has_joined) SetStudyTimeStampToNow(db, group, editor);
}

void CopyReportsToGroup(DbClient& db, const IntArray& studies, CopiedReports which,
                        const std::string& new_report) {
  std::exception_ptr failure;
  for (const std::string& uid :
       Column<StringArray>(db, {kReportsSql,
                                which == CopiedReports::Drafts
                                    ? Sql("(%s = 'N' OR COALESCE(R.DOCTYPEID, P.DOCTYPEID) = 90000"
                                          " OR O.SOPINSTANCEUID = ?)",
                                          kIsSigned, new_report)
                                    : Sql("1 = 1"),
                                kIsReport, kIsWritten, kIsLatest, InList(studies)})) {
    try {
      const auto report = FindStoredReport(db, uid);
      if (!report || !report->has_file) continue;
      // Its file may still name the patient who had the study before.
      const auto document = LoadCorrected(db, *report);
      CopyToStudyGroup(db, *document, [&](TZRDicomObject& copy) {
        const ImportResult stored = StoreObject(copy, {.save_user = report->writer});
        if (stored.status != TStoreStatus::ssSuccess) throw EROException(stored.message);
      });
    } catch (const std::exception&) {  // one that is lost doesn't keep the others
      if (!failure) failure = std::current_exception();
    }
  }
  if (failure) std::rethrow_exception(failure);
}

}  // namespace station
