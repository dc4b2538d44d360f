#include "services/records/study_groups.h"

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

}  // namespace station
