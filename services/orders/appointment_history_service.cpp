// Where, when and in what state a study was to take place, each time that changed.

#include <fmt/format.h>

#include "contract/log_study_appointment_history_service.h"
#include "data/access/or_null.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"

namespace station {
namespace {

// Adds a reported change of an appointment to the study's history, through the procedure
// LOG_STUDY_APPOINTMENT_HISTORY. The public method hands the entry to Add and turns a
// std::exception into a line in the log, so the caller can't tell whether anything was written.
// Add finds the study, checks that the session's user may see its patient, and leaves without
// writing once the study has passed the ready-for-scan status.
class TLogStudyAppointmentHistoryService : public TZRSecureRemoteADODataModule,
                                           public ILogStudyAppointmentHistoryService {
 public:
  // The appointment has been moved, whether or not the log knows: failures are only noted.
  void LogStudyAppointmentHistory(
      const TZRStudyAppointmentHistoryInfo& StudyAppointmentHistoryInfo) override {
    try {
      Add(StudyAppointmentHistoryInfo);
    } catch (const std::exception& e) {
      LogMsgFmt("TLogStudyAppointmentHistoryService.LogStudyAppointmentHistory - Exception:%s",
                e.what());
    }
  }

 private:
  // Once the study has begun, its appointment is history itself.
  void Add(const TZRStudyAppointmentHistoryInfo& entry) {
    // The key wins when both are given; the UID counts only if the key is below 1.
    const bool by_uid = entry.InternalStudyID < 1;
    OpenQuery study(*this, by_uid
                               ? Statement{"SELECT INTERNALSTUDYID, STATUSORDER FROM PATIENTSTUDY"
                                           " WHERE STUDYINSTANCEUID = ?",
                                           PresentStudyUID(*this, entry.StudyUID).value_or("")}
                               : Statement{"SELECT INTERNALSTUDYID, STATUSORDER FROM PATIENTSTUDY"
                                           " WHERE INTERNALSTUDYID = ?",
                                           PresentStudyKey(*this, entry.InternalStudyID)});
    if (!study.Fetch()) {
      throw EZRRemoteException(
          "Cannot find the specified study - " +
          (by_uid ? "UID:" + entry.StudyUID : fmt::format("ID:{}", entry.InternalStudyID)));
    }
    // Comes before the status check, so a user without access is refused whatever state the study
    // is in. That refusal, too, ends up in the log only.
    CheckSeesPatientsOf(*this, SessionUserID(), IntArray{study["INTERNALSTUDYID"].AsInteger()});
    // The ready status itself still counts as before the study: with a setting of 120, a study at
    // 120 is logged and one at 121 is not.
    if (study["STATUSORDER"].AsInteger() >
        Configuration().System().ReadyForScanStatusValue.GetValue()) {
      return;
    }
    // The key comes from the row found, because an entry that names its study by UID has none.
    Call(*this, "LOG_STUDY_APPOINTMENT_HISTORY",
         {{"STARTTIME", OrNull(entry.StartTime)},
          {"FINISHTIME", OrNull(entry.FinishTime)},
          {"RESOURCENAME", OrNull(entry.ResourceName)},
          {"INTERNALSTUDYID", study["INTERNALSTUDYID"].AsInteger()},
          {"APPOINTMENTSTATE", entry.Status},
          {"UPDATEUSERNAME", CallerName(entry.UserName)},
          {"BLOCKEDREASON", DbValue()}});
  }
};

const ServiceRegistration<TLogStudyAppointmentHistoryService> registration{
    "LogStudyAppointmentHistoryService"};

}  // namespace
}  // namespace station
