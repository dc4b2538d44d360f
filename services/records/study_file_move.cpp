#include "services/records/study_file_move.h"

#include "foundation/dates.h"
#include "foundation/log.h"
#include "services/base/rows.h"
#include "services/records/record_change.h"

namespace station {
namespace {

constexpr const char* kObjectsSql = R"(
  SELECT O.SOPINSTANCEUID, COALESCE(O.FILEVERSION, 0), O.VOLUMEID, O.LOCALFILEID
    FROM GENERALSERIES G JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
   WHERE G.INTERNALSTUDYID = :STUDY AND O.FILEEXISTS = 'Y' AND O.LOCALFILEID STARTING WITH :FOLDER)";

// Nothing else knows of the copies until the study is saved, and they may lie on any volume. By the
// time they are due it has been saved, or never will be. Files that it had there before are
// replaced by them.
constexpr const char* kQueueCopiesSql = R"(
  MERGE INTO FILEDELETEQUEUE Q
  USING (SELECT O.SOPINSTANCEUID, V.BASEPATH,
                CAST(:NEWFOLDER AS VARCHAR(64)) ||
                  SUBSTRING(O.LOCALFILEID FROM CHAR_LENGTH(CAST(:OLDFOLDER AS VARCHAR(64))) + 1)
                  AS FILENAME
           FROM GENERALSERIES G JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID
           CROSS JOIN VOLUMES V
          WHERE G.INTERNALSTUDYID = :STUDY AND O.LOCALFILEID STARTING WITH :OLDFOLDER) C
     ON Q.SOPINSTANCEUID = C.SOPINSTANCEUID AND Q.BASEPATH = C.BASEPATH AND Q.FILENAME = C.FILENAME
   WHEN MATCHED THEN UPDATE SET NEXTATTEMPT = DATEADD(1 HOUR TO UTC_NOW())
   WHEN NOT MATCHED THEN
        INSERT (FAILURES, SOPINSTANCEUID, BASEPATH, FILENAME, NEXTATTEMPT)
        VALUES (0, C.SOPINSTANCEUID, C.BASEPATH, C.FILENAME, DATEADD(1 HOUR TO UTC_NOW())))";

// Copies that others have made of the file have its old name.
constexpr const char* kRecordSql = R"(
  UPDATE SERIESOBJECTS
     SET LOCALFILEID = ?, VOLUMEID = ?, FILEVERSION = COALESCE(FILEVERSION, 0) + 1
   WHERE SOPINSTANCEUID = ? AND LOCALFILEID = ? AND VOLUMEID = ? AND COALESCE(FILEVERSION, 0) = ?)";

std::string FolderOf(DbClient& db, int patient, int study) {
  return Call(db, "CREATE_STUDY_PATH",
              {{"INTERNALPATIENTID", patient}, {"INTERNALSTUDYID", study}})["STUDYPATH"]
      .AsString();
}

// A file that is lost or out of reach keeps no study from its patient.
bool IsWithinReach(const std::string& volume_id, const std::string& name) {
  try {
    return GlobalDICOMFileSystem().GetFileSize(volume_id, name) > 0;
  } catch (const std::exception& failure) {
    LogMsgFmt("StudyFileMove - %s stays on %s: %s", name, volume_id, failure.what());
    return false;
  }
}

}  // namespace

StudyFileMove::StudyFileMove(DbClient& db, int internal_study_id, int old_patient,
                             int new_patient) {
  const std::string old_folder = FolderOf(db, old_patient, internal_study_id);
  const std::string new_folder = FolderOf(db, new_patient, internal_study_id);
  Execute(db, kQueueCopiesSql,
          {{"STUDY", internal_study_id}, {"OLDFOLDER", old_folder}, {"NEWFOLDER", new_folder}});
  for (OpenQuery row(db, kObjectsSql, {{"STUDY", internal_study_id}, {"FOLDER", old_folder}});
       row.Fetch();) {
    const std::string volume = row[2].AsString(), name = row[3].AsString();
    if (!IsWithinReach(volume, name)) continue;
    objects_.push_back({row[0].AsString(), row[1].AsInt64()});
    copies_.push_back({name, volume, new_folder + name.substr(old_folder.size()), {}});
  }
  GlobalDICOMFileSystem().CopyFiles(copies_);
}

void StudyFileMove::RecordFiles(DbClient& db) {
  for (std::size_t i = 0; i < copies_.size(); ++i) {
    const auto& [old_name, old_volume, name, volume] = copies_[i];
    const Object& object = objects_[i];
    const auto recorded =
        Execute(db, {kRecordSql, name, volume, object.uid, old_name, old_volume, object.version});
    if (recorded == 0) {
      // Others who gave the study away meanwhile may have settled what becomes of this name.
      Call(db, "DELETE_FILE",
           {{"SOPINSTANCEUID", object.uid},
            {"VOLUMEID", volume},
            {"LOCALFILEID", name},
            {"DUE", IncMinutes(NowUTC(), 60)}});
      continue;
    }
    Call(db, "KEEP_COPY",
         {{"SOPINSTANCEUID", object.uid}, {"VOLUMEID", volume}, {"LOCALFILEID", name}});
    Call(db, "DELETE_FILE",
         {{"SOPINSTANCEUID", object.uid}, {"VOLUMEID", old_volume}, {"LOCALFILEID", old_name}});
  }
}

void MoveFilesToPatient(DbClient& db, int internal_study_id, int former_patient) {
  try {
    const auto patient =
        Value<int>(db, {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?",
                        internal_study_id});
    if (!patient || *patient == former_patient) return;
    StudyFileMove files(db, internal_study_id, former_patient, *patient);
    ChangeRecords(db, [&] { files.RecordFiles(db); });
  } catch (const std::exception& failure) {
    LogMsgFmt("MoveFilesToPatient - study %d - Exception %s", internal_study_id, failure.what());
  }
}

}  // namespace station
