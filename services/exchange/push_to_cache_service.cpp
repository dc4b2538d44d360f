// Studies that wait to be loaded into the caches of client machines before anybody opens them
// there.

#include "contract/push_to_cache_service.h"
#include "data/access/long_list.h"
#include "data/storage/dicom_file_system.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "platform/unicode.h"
#include "services/base/rows.h"
#include "services/base/stored_setting.h"
#include "services/base/users.h"
#include "services/base/visibility.h"
#include "services/exchange/machine_paths.h"

namespace station {
namespace {

// Callers compare when the machine was last heard with the station's clock; sessions know UTC.
// Some caches are registered without their machines.
constexpr const char* kMachineSql = R"(
  SELECT L.ALWAYSACTIVE, O.USERNAME, DATEADD(UTC_OFFSET() MINUTE TO O.LASTALIVE) AS LASTALIVE
    FROM CLIENTMACHINELIST L LEFT JOIN SESSIONS O ON UPPER(O.CLIENTMACHINENAME) = UPPER(:MACHINE)
   WHERE UPPER(L.CLIENTMACHINENAME) IN (UPPER(:MACHINE), UPPER(:MACHINE) || ' (CACHE)')
   ORDER BY L.CLIENTMACHINENAME, O.LASTALIVE DESC ROWS 1)";

// The worklist knows what studies are that came without an order. By that they are compressed.
constexpr const char* kStudiesSql = R"(
  SELECT Q.STUDYINSTANCEUID, Q.USERNAME, Q.STUDYVERSION, Q.PRIORITY, S.INTERNALSTUDYID,
         S.SCHEDULEDBODYPARTEXAMINED AS BODYPART, S.SCHEDULEDMODALITY AS MODALITY,
         S.ACCESSIONNUMBER, S.PATIENTID, S.ISSUEROFPATIENTID, Q.DESTUSERNAME, -1 AS COMPRESSION
    FROM PUSHQUEUE Q JOIN WORKLISTDISPLAY S ON S.STUDYINSTANCEUID = Q.STUDYINSTANCEUID
   WHERE UPPER(Q.CLIENTMACHINENAME) = UPPER(?) AND %s
   ORDER BY Q.PRIORITY, Q.TIMEADDED, Q.STUDYINSTANCEUID ROWS ?)";

// Who sees a patient gets the priors of those who are linked to this one, too.
constexpr const char* kVisibleSql = R"(
  (EXISTS(SELECT 1 FROM PATIENTMODULE P
           WHERE P.INTERNALPATIENTID = S.INTERNALPATIENTID AND %s) OR
   EXISTS(SELECT 1 FROM LINKEDPATIENT L JOIN LINKEDPATIENT O ON O.LINKID = L.LINKID
            JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = O.INTERNALPATIENTID
           WHERE L.INTERNALPATIENTID = S.INTERNALPATIENTID AND %s)))";

// Raw images are only for stations that show them.
constexpr const char* kObjectsSql = R"(
  SELECT O.SOPINSTANCEUID, O.LASTREVISEDDATE, O.LOCALFILEID, O.TRANSFERSYNTAXUID, O.LOSSYRATIO,
         O.VOLUMEID
    FROM GENERALSERIES G
    JOIN SERIESOBJECTS O ON O.SERIESINSTANCEUID = G.SERIESINSTANCEUID AND O.FILEEXISTS = 'Y'
   WHERE G.INTERNALSTUDYID = :STUDY
     AND COALESCE(O.SOPCLASSUID, '') NOT IN ('1.2.840.10008.5.1.4.1.1.1.1.1',
                                             '1.2.840.10008.5.1.4.1.1.1.3.1')
     AND (:FORPROCESSING = 'Y' OR
          COALESCE(O.SOPCLASSUID, '') NOT IN ('1.2.840.10008.5.1.4.1.1.1.2.1',
                                              '1.2.840.10008.5.1.4.1.1.13.1.5')))";

constexpr const char* kCompressionSql = R"(
  SELECT FIRST 1 TRANSFERSYNTAX, LOSSYRATIO FROM COMPRESSIONSETTINGS
   WHERE PRESET = ? AND UPPER(?) LIKE UPPER(COALESCE(MODALITY, '%'))
     AND UPPER(?) LIKE UPPER(COALESCE(BODYPART, '%'))
   ORDER BY MODALITY DESC, BODYPART DESC)";

// Nobody fetches what waits for a machine that is gone. One that was registered without a time-out
// has 0.
constexpr const char* kIsExpired = R"(
  (DATEDIFF(MINUTE FROM Q.TIMEADDED TO CAST('NOW' AS TIMESTAMP)) >
   (SELECT FIRST 1 IIF(L.PUSHTIMEOUT = 0,
                       BOUNDED_SETTING('Push to Cache Timeout', 1440, 1, 2147483647), L.PUSHTIMEOUT)
      FROM CLIENTMACHINELIST L
     WHERE UPPER(L.CLIENTMACHINENAME) IN (
               UPPER(Q.CLIENTMACHINENAME), UPPER(Q.CLIENTMACHINENAME) || ' (CACHE)',
               REPLACE(UPPER(Q.CLIENTMACHINENAME), ' (CACHE)', ''))
     ORDER BY IIF(UPPER(L.CLIENTMACHINENAME) = UPPER(Q.CLIENTMACHINENAME), 0, 1)) OR
   NOT EXISTS(SELECT 1 FROM CLIENTMACHINELIST L
               WHERE REPLACE(UPPER(L.CLIENTMACHINENAME), ' (CACHE)', '') =
                     REPLACE(UPPER(Q.CLIENTMACHINENAME), ' (CACHE)', ''))))";

// To ask that of each of ten thousand studies would take seconds.
constexpr const char* kMachinesSql = R"(
  SELECT Q.CLIENTMACHINENAME
    FROM (SELECT CLIENTMACHINENAME, MIN(TIMEADDED) AS TIMEADDED FROM PUSHQUEUE
           GROUP BY CLIENTMACHINENAME) Q
   WHERE %s)";

class TPushToCacheService : public TZRSecureRemoteADODataModule, public IPushToCacheService {
 public:
  void CleanupPushQueue(int MaxRecords) override {
    const auto machines = Column<StringArray>(*this, Sql(kMachinesSql, SqlName(kIsExpired)));
    if (machines.empty()) return;
    Execute(*this, Sql("DELETE FROM PUSHQUEUE Q WHERE %s AND %s ROWS ?",
                       IsIn("Q.CLIENTMACHINENAME", machines), SqlName(kIsExpired), MaxRecords));
  }

  TPushQueueInfo GetStudyList(const std::string& ClientMachineName, int MaxStudyCount,
                              bool IsLan) override {
    const TConfigSystem& settings = Configuration().System();
    const char* const for_processing = settings.DisplayForProcessingImages.GetValue() ? "Y" : "N";
    return List(
        ClientMachineName, MaxStudyCount, !IsLan && settings.PushToCacheUseCompression.GetValue(),
        [&](const DbStatement& row, TPushStudyObjectsInfo& study) {
          auto objects = Rows<TPushObjectInfoArray>(
              *this, kObjectsSql,
              {{"STUDY", row["INTERNALSTUDYID"].AsInteger()}, {"FORPROCESSING", for_processing}},
              [](const DbStatement&, TPushObjectInfo& object) {
                object.FileURL = GlobalDICOMFileSystem().GetReadFileURL(object.volumeid,
                                                                        object.LocalFileID, false);
              });
          if (!objects.empty()) study.Objects = std::move(objects);
        });
  }
  TPushQueueInfo GetStudyListOnly(const std::string& ClientMachineName, int MaxStudyCount,
                                  bool IsLan) override {
    return List(ClientMachineName, MaxStudyCount, !IsLan,
                [](const DbStatement&, TPushStudyObjectsInfo&) {});
  }

  // A study that has changed since the machine asked for it stays, and so does one that was queued
  // again, since images have come that the machine doesn't know.
  void DeleteStudies(const TPushStudyObjectsInfoArray& StudyInfoList,
                     const std::string& ClientMachineName) override {
    ChangeBesideOthers([&] {
      for (const TPushStudyObjectsInfo& study : StudyInfoList) {
        Execute(*this, {"DELETE FROM PUSHQUEUE WHERE UPPER(CLIENTMACHINENAME) = UPPER(?)"
                        " AND STUDYINSTANCEUID = ? AND STUDYVERSION <= ?"
                        " AND ISQUEUEDAGAIN IS NULL",
                        ClientMachineName, study.StudyInstanceUID, study.StudyVersion});
      }
    });
  }
  void LowerStudyListPriority(const StringArray& StudyUIDList,
                              const std::string& ClientMachineName) override {
    ChangeBesideOthers([&] {
      for (const std::string& uid : StudyUIDList) {
        Execute(*this, {"UPDATE PUSHQUEUE SET PRIORITY = PRIORITY + 1"
                        " WHERE UPPER(CLIENTMACHINENAME) = UPPER(?) AND STUDYINSTANCEUID = ?",
                        ClientMachineName, uid});
      }
    });
  }

 private:
  template <class Complete>
  TPushQueueInfo List(const std::string& machine_name, int count, bool compress,
                      Complete&& complete) {
    TPushQueueInfo queue;
    std::string session_user;
    {
      OpenQuery machine(*this, kMachineSql,
                        {{"MACHINE", machine_name.substr(0, machine_name.find(kCacheSuffix))}});
      if (!machine.Fetch()) return queue;
      queue.AlwaysActive = machine["ALWAYSACTIVE"].AsBoolean();
      queue.LastAlive = machine["LASTALIVE"].IsNull() ? kNoDate : machine["LASTALIVE"].AsDateTime();
      session_user = machine["USERNAME"].AsString();
    }
    queue.ServerTime = Now();
    ChangeBesideOthers([&] {
      Execute(*this, {"UPDATE PUSHQUEUE SET ISQUEUEDAGAIN = NULL WHERE ISQUEUEDAGAIN = 'Y'"
                      " AND UPPER(CLIENTMACHINENAME) = UPPER(?)",
                      machine_name});
    });
    queue.StudyObjectsInfoList = Rows<TPushStudyObjectsInfoArray>(
        *this, {kStudiesSql, machine_name, IsVisible(), std::max(count, 0)},
        [&](const DbStatement& row, TPushStudyObjectsInfo& study) {
          const std::string user = row["DESTUSERNAME"].AsString();
          if (compress) Compress(user == "SYSTEM" ? session_user : user, study);
          complete(row, study);
        });
    return queue;
  }

  // The images of other exams can't be loaded by this user, and those of these can, whatever their
  // status. A condition on WORKLISTDISPLAY S.
  Sql IsVisible() {
    if (SessionUserID() < 1) return {"1 = 1"};
    const Ref<TDetailedUser> user = GetDetailedUserWithUserID(*this, SessionUserID());
    const Sql patients = PatientsWithVisibleStudies(*user, StudyScope::Open);
    return patients.empty() ? Sql("1 = 1") : Sql(kVisibleSql, patients, patients);
  }

  // As the user for whom the study is loaded prefers it.
  void Compress(const std::string& user, TPushStudyObjectsInfo& study) {
    if (user.empty()) return;
    std::string preset =
        StoredSetting<std::string>(*this, "User Compression Preset", user).value_or("High");
    if (CharacterCount(preset) > 16) preset = "High";
    const auto any = [](const std::string& text) { return text.empty() ? "%" : text; };
    OpenQuery row(*this, {kCompressionSql, preset, any(study.Modality), any(study.Bodypart)});
    if (!row.Fetch()) return;
    study.Compression = row[0].AsInteger();
    study.Ratio = row[1].AsInteger();
  }
};

const ServiceRegistration<TPushToCacheService> registration{"PushToCacheService"};

const StationTask cleanup{"Push queue", &TConfigSystem::ProcTrackerInterval,
                          [](const ServiceConnection& station) {
                            CoPushToCacheService(station).CleanupPushQueue(1000);
                            return true;
                          }};

}  // namespace
}  // namespace station
