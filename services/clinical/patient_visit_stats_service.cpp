// What has happened with a patient's visits: whether the patient got a summary, whether the report
// is signed. Each such step adds an event to a queue, which the station works off by and by.

#include <algorithm>
#include <charconv>

#include "contract/patient_visit_stats_service.h"
#include "foundation/config/config_main.h"
#include "foundation/convert_error.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "services/base/queue.h"
#include "services/base/rows.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"

namespace station {
namespace {

constexpr const char* kAddSql = R"(
  INSERT INTO PATIENTVISITSTATSQUEUE (INTERNALVISITID, OPERATIONSTR, OPERATIONBOOLVALUE, OPERATIONTIME,
                                      INTVALUE)
  SELECT V.INTERNALVISITID, ?, ?, COALESCE(?, CURRENT_TIMESTAMP(0)), ? FROM PATIENTVISIT V
   WHERE V.INTERNALPATIENTID = ? AND %s)";

// One that is booked ahead counts only if the patient hasn't been here yet.
constexpr const char* kLatestVisitSql = R"(
  V.INTERNALVISITID = (SELECT FIRST 1 L.INTERNALVISITID FROM PATIENTVISIT L
                        WHERE L.INTERNALPATIENTID = ?
                        ORDER BY IIF(L.VISITDATETIME >= CURRENT_DATE + 1, 1, 0),
                                 L.VISITDATETIME DESC NULLS LAST))";

class TPatientVisitStatsService : public TZRSecureRemoteADODataModule,
                                  public IPatientVisitStatsService {
 public:
  // Without a study, of all visits of the patient. A number comes with the time of its event.
  void AddPatientVisitStatsQueue(int AInternalPatientID, int AInternalStudyID,
                                 const std::string& AOperationStr, bool ABoolValue, int AIntValue,
                                 TDateTime ADateTimeVaule) override {
    if (AInternalPatientID > 0 && AInternalStudyID < 0) {
      AddAllPatientVisitsOnQueue(AInternalPatientID, AOperationStr, ABoolValue);
    } else if (AIntValue < 1) {
      Add(VisitOfStudy(AInternalStudyID), AOperationStr, ABoolValue);
    } else {
      Add(VisitOfStudy(AInternalStudyID), AOperationStr, ABoolValue, ADateTimeVaule, AIntValue);
    }
  }

  void AddRecentPatientVisitOnQueue(int AInternalPatientID, const std::string& AOperationStr,
                                    bool ABooleanValue) override {
    Add({kLatestVisitSql, AInternalPatientID}, AOperationStr, ABooleanValue);
  }

  // Goes on until nothing is left, which it would never do by steps without an entry.
  bool ProcessPatientVisitStatsQueue(int MaxRecords) override {
    try {
      while (!IsStationStopping()) {
        if (RunQueue("PROCESS_PATIENTVISITSTATSQUEUE", std::max(MaxRecords, 1))) return true;
      }
    } catch (const std::exception& failure) {
      LogMsgFmt("What happened with visits can't be taken over: %s", failure.what());
    }
    return false;
  }

  void AddPatientVisitStatsQueueList(const StringArray& AVisitIDList,
                                     const std::string& AOperationStr,
                                     bool ABooleanValue) override {
    for (const std::string& visit : AVisitIDList) {
      Add({"V.INTERNALVISITID = ?", visit}, AOperationStr, ABooleanValue);
    }
  }
  void AddPatientVisitStatsQueueByStudyList(const StringArray& AStudyIDList,
                                            const std::string& AOperationStr,
                                            bool ABooleanValue) override {
    for (const std::string& each : AStudyIDList) {
      const std::string study = Trim(each);
      int key = 0;
      const char* const end = study.data() + study.size();
      const auto read = std::from_chars(study.data(), end, key);
      if (read.ec != std::errc() || read.ptr != end) {
        throw EConvertError("\"" + study + "\" is no key of a study");
      }
      Add(VisitOfStudy(key), AOperationStr, ABooleanValue);
    }
  }

  // No longer when the patient has got the summary, on paper or elsewhere, or has declined it.
  bool CanDeclineClinicalSummary(int InternalPatientID) override {
    if (!SeesPatient(*this, SessionUserID(), InternalPatientID)) return true;
    return !Value<int>(*this, {"SELECT 1 FROM PATIENTVISITSTATS V WHERE %s AND 'Y' IN"
                               " (V.CLINICALSUMMARYDECLINED, V.CCDUPLOADED,"
                               " V.CLINICALSUMMARYPRINTED)",
                               Sql(kLatestVisitSql, InternalPatientID)});
  }

  void AddAllPatientVisitsOnQueue(int AInternalPatientID, const std::string& AOperationStr,
                                  bool ABooleanValue) override {
    Add({"V.INTERNALPATIENTID = ?", AInternalPatientID}, AOperationStr, ABooleanValue);
  }

 private:
  // The study may have joined another one while it was open.
  Sql VisitOfStudy(int study) {
    return {
        "V.INTERNALVISITID = (SELECT S.INTERNALVISITID FROM PATIENTSTUDY S"
        " WHERE S.INTERNALSTUDYID = ?)",
        PresentStudyKey(*this, study)};
  }

  // Statistics keep nobody from printing a summary or signing a report. They only count patients
  // whom the user sees.
  void Add(const Sql& visits, const std::string& operation, bool flag, DbValue time = {},
           DbValue number = {}) {
    try {
      for (const int patient : Column<IntArray>(
               *this,
               {"SELECT DISTINCT V.INTERNALPATIENTID FROM PATIENTVISIT V WHERE %s", visits})) {
        if (!SeesPatient(*this, SessionUserID(), patient)) continue;
        Execute(*this, {kAddSql, operation, flag, time, number, patient, visits});
      }
    } catch (const FirebirdError& failure) {
      LogMsgFmt("%s can't be noted for a visit: %s", operation, failure.what());
    }
  }
};

const ServiceRegistration<TPatientVisitStatsService> registration{"PatientVisitStatsService"};

const StationTask visit_stats{
    "Visit statistics", &TConfigSystem::PatientVisitStatsQueueProcessInterval,
    [](const ServiceConnection& station) {
      CoPatientVisitStatsService(station).ProcessPatientVisitStatsQueue(
          Configuration().System().MaxPatientVisitStatsProcessRecords.GetValue());
      return true;
    }};

}  // namespace
}  // namespace station
