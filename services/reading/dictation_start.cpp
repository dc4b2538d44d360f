#include "services/reading/dictation_start.h"

#include <algorithm>
#include <exception>
#include <optional>

#include "foundation/log.h"
#include "services/base/person.h"
#include "services/base/rows.h"
#include "services/base/stored_setting.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

constexpr const char* kDisplayInvalidAppointment =
    "Display Invalid RIS Appointment After Dictating";

// The user's rights go into the flags that also depend on the study.
constexpr const char* kUserSql = R"(
  SELECT U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME, U.NAMEPREFIX, U.NAMESUFFIX,
         R.ISREADINGPHYSICIAN AS ISRADIOLOGIST, R.ISTRANSCRIPTIONIST, R.CANDICTATE,
         R.CANPLAYAU AS CANPLAYDICTATION, R.CANRECORDVOICENOTE, R.CANPLAYVOICENOTE
    FROM USERLIST U JOIN ROLELIST R ON R.ROLEID = U.ROLEID
   WHERE U.USERNAME = :USERNAME)";

constexpr const char* kStudyOfObjectSql = R"(
  SELECT G.INTERNALSTUDYID
    FROM SERIESOBJECTS O JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
   WHERE O.SOPINSTANCEUID = ?)";

constexpr const char* kStudySql = R"(
  SELECT S.STUDYINSTANCEUID, S.ACCESSIONNUMBER, S.PATIENTID, S.ISSUEROFPATIENTID, S.UTCOFFSET,
         S.STATUSORDER, S.PRIORITY,
         (SELECT MAX(T.GMTTIMESTAMP) FROM STUDYSTATUSTRANSITIONS T
           WHERE T.INTERNALSTUDYID = S.INTERNALSTUDYID AND T.STATUSORDER = :READSTATUS
             AND T.ISTAKENBACK IS NULL) AS DATEREAD,
         (SELECT FIRST 1 'Y' FROM READ_TOGETHER(S.INTERNALSTUDYID) T
           WHERE HAS_SOUND(T.MEMBER)) AS HASDICTATION,
         (SELECT FIRST 1 'Y' FROM READ_TOGETHER(S.INTERNALSTUDYID) T
           WHERE HAS_SOUND(T.MEMBER, TRUE)) AS HASVOICENOTE
    FROM PATIENTSTUDY S WHERE S.INTERNALSTUDYID = :STUDY)";

// Users who have the study open to read it, or are about to.
constexpr const char* kReadersSql = R"(
  SELECT U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME, U.NAMEPREFIX, U.NAMESUFFIX
    FROM STUDYTRACKERLIST T JOIN USERLIST U ON U.USERID = T.USERID
   WHERE T.INTERNALSTUDYID IN (SELECT MEMBER FROM READ_TOGETHER(:STUDY))
     AND T.REASONFORACCESS IN (0, 3))";
constexpr const char* kNextReadersSql = R"(
  SELECT U.LASTNAME, U.FIRSTNAME, U.MIDDLENAME, U.NAMEPREFIX, U.NAMESUFFIX
    FROM STUDYTRACKERLISTQUEUE T JOIN USERLIST U ON U.USERID = T.USERID
   WHERE T.INTERNALSTUDYID IN (SELECT MEMBER FROM READ_TOGETHER(:STUDY))
     AND T.REASONFORACCESS IN (0, 3) AND T.OPERATIONSTR = 'INSERT')";

// Administrators find the setting in their list once somebody has dictated.
bool DisplaysInvalidAppointment(DbClient& db) {
  const auto stored = StoredSetting<bool>(db, kDisplayInvalidAppointment);
  if (stored) return *stored;
  try {
    constexpr int kBoolean = 4;
    Call(db, "INS_CONFIGENTRY",
         {{"AUSERNAME", "SYSTEM"},
          {"AITEM", kDisplayInvalidAppointment},
          {"ABOOLVALUE", true},
          {"AVALUETYPE", kBoolean}});
  } catch (const std::exception& failure) {
    LogMsgFmt(
        "TPatientStudySeriesRecordService.GetDisplayInvalidRISAppt - Could not insert config entry "
        "- exception %s",
        failure.what());
  }
  return true;
}

void AddSettings(DbClient& db, TDictStudyInfo& info) {
  info.AutoPlayBack =
      StoredSetting<bool>(db, "Auto Playback Dictation", info.UserName).value_or(false);
  info.FormResizeResolutionThreshold =
      StoredSetting<int>(db, "Max monitor resolution to disable Form Resizing")
          .value_or(1920 * 1080);
  info.TestCacheConnectionInterval =
      StoredSetting<int>(db, "Test Cache Connection Interval (sec)").value_or(3600);
  info.SystemFacilityName = StoredSetting<std::string>(db, "Institution Name").value_or("");
  info.CodingSchemeDesignator =
      StoredSetting<std::string>(db, "Default Coding Scheme Designator").value_or("");
  info.HelpURL = StoredSetting<std::string>(db, "Brandolwick RISPACS Help URL").value_or("");
  info.DisplayInvalidRISAppt = DisplaysInvalidAppointment(db);
}

std::string FullNameIn(const DbStatement& row) {
  return NameIn(row, kUserName).FullName();
}

// What is queued counts only while nobody has the study open.
bool IsOpenedBy(DbClient& db, int study, const std::string& reader) {
  for (const char* sql : {kReadersSql, kNextReadersSql}) {
    bool is_open = false;
    for (OpenQuery row(db, sql, {{"STUDY", study}}); row.Fetch();) {
      if (FullNameIn(row) == reader) return true;
      is_open = true;
    }
    if (is_open) return false;
  }
  return false;
}

void AddStudy(DbClient& db, int study, int user_id, TDictStudyInfo& info) {
  OpenQuery row(db, kStudySql,
                {{"READSTATUS", StoredSetting<int>(db, "READ status value").value_or(180)},
                 {"STUDY", study}});
  if (!row.Fetch()) return;
  RowReader(TDictStudyInfo::Type).Read(row, info);
  info.IsReadOnly = row["STATUSORDER"].AsInteger() >=
                    StoredSetting<int>(db, "Prevent Modification Status").value_or(200);
  info.CanAmend = info.IsReadOnly;

  std::string reader;
  for (const StudyPlayer& player : ReadStudyPlayers(db, IntArray{study})) {
    if (player.PlayerType != TStudyPlayerType::sptReadingPhysician) continue;
    reader = FullName(player.Person);
    info.IsAssignedReadingPhysician = player.Person.UserID == user_id;
  }
  const bool is_being_read =
      !info.IsAssignedReadingPhysician && !reader.empty() && IsOpenedBy(db, study, reader);
  const bool is_critical =
      row["PRIORITY"].AsInteger() ==
      StoredSetting<int>(db, "Critical Finding Study Priority Value").value_or(-10);
  info.CanMarkCriticalStudy = info.CanDictate && !info.IsReadOnly && !is_being_read && !is_critical;
}

}  // namespace

TDictStudyInfo ReadDictationStart(DbClient& db, const DictatingUser& user, int internal_study_id,
                                  const std::string& sop_instance_uid) {
  TDictStudyInfo info;
  info.UserName = user.name;
  info.PrimaryStudyID = -1;
  AddSettings(db, info);

  OpenQuery row(db, kUserSql, {{"USERNAME", user.name}});
  if (row.Fetch()) {
    RowReader(TDictStudyInfo::Type).Read(row, info);
    info.UserFullName = FullNameIn(row);
  }

  if (!sop_instance_uid.empty()) {
    internal_study_id = Value<int>(db, {kStudyOfObjectSql, sop_instance_uid}).value_or(-1);
  }
  internal_study_id = PresentStudyKey(db, internal_study_id);
  const auto study_uid = Value<std::string>(
      db,
      {"SELECT STUDYINSTANCEUID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?", internal_study_id});
  if (!study_uid || !(SeesStudy(db, user.id, *study_uid, StudyScope::InHand) ||
                      HasStudyOpen(db, user.id, internal_study_id))) {
    info.CanDictate = info.CanPlayDictation = false;
    info.CanRecordVoiceNote = info.CanPlayVoiceNote = false;
    return info;
  }
  info.PrimaryStudyID =
      Value<int>(db, {"SELECT PRIMARYINTERNALSTUDYID FROM STUDYGROUP WHERE INTERNALSTUDYID = ?",
                      internal_study_id})
          .value_or(-1);
  AddStudy(db, info.PrimaryStudyID >= 1 ? info.PrimaryStudyID : internal_study_id, user.id, info);
  return info;
}

}  // namespace station
