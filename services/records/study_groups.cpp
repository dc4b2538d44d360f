#include "services/records/study_groups.h"

#include <algorithm>

#include "database/connection/post_result.h"
#include "services/base/updated_message.h"

namespace station {
namespace {

// What callers know the refusals by.
constexpr int kStudyUpdated = 24;
constexpr int kStudyGone = 25;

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

void ChangeStudies(DbClient& db, const IntArray& studies, const ColumnValue& change,
                   const StudyEditor& editor, ChangeTo to) {
  RequireChangeScope(db);
  const SqlName differs = to == ChangeTo::Value ? SqlName("IS DISTINCT FROM") : SqlName("<");
  for (const int study : WithGroupedStudies(db, studies)) {
    Execute(db, {"UPDATE PATIENTSTUDY SET %s = ?, LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
                 " WHERE INTERNALSTUDYID = ? AND %s %s ?",
                 change.column, change.value, editor.user_name, editor.session_guid, study,
                 change.column, differs, change.value});
  }
}

void ShareWithGroup(DbClient& db, int study, const StudyEditor& editor) {
  const IntArray group = WithGroupedStudies(db, {study});
  if (group.size() < 2) return;
  const auto share = [&](SqlName function, SqlName column) {
    if (const auto value =
            Value<int>(db, {"SELECT %s(%s) FROM PATIENTSTUDY WHERE INTERNALSTUDYID IN %s", function,
                            column, InList(group)})) {
      ChangeStudies(db, {study}, {column, *value}, editor);
    }
  };
  share("MAX", "STATUSORDER");
  share("MIN", "PRIORITY");
  const std::vector<StudyPlayer> players = ReadStudyPlayers(db, {study});
  for (const auto type :
       {TStudyPlayerType::sptReadingPhysician, TStudyPlayerType::sptTranscriptionist}) {
    TStudyPlayer shared;
    int user = -1;  // a name doesn't tell two namesakes apart
    const auto player = std::ranges::find(players, type, &StudyPlayer::PlayerType);
    if (player != players.end()) {
      static_cast<TName&>(shared) = NameOf(player->Person);
      user = player->Person.UserID;
    }
    shared.PlayerType = type;
    const auto facility = Value<int>(db, {"SELECT INTERNALFACILITYID FROM STUDYPLAYERLIST"
                                          " WHERE INTERNALSTUDYID = ? AND PLAYERTYPE = ?",
                                          study, type});
    AssignStudyPlayer(db, shared, group, user, facility.value_or(0));
  }
  SetStudyTimeStampToNow(db, group, editor);
}

}  // namespace station
