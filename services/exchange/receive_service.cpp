// Studies that other stations are sending, and when all of them has arrived.

#include "contract/receive_service.h"
#include "database/connection/retry.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "services/base/rows.h"

namespace station {
namespace {

// Commands that set a station up may leave out its time-out, which is stored as 0.
constexpr const char* kCompleteSql = R"(
  SELECT COALESCE(R.SERVICEID, -1) AS SERVICEID, R.STUDYINSTANCEUID, R.AETITLE
    FROM RECEIVELIST R LEFT JOIN RECEIVESERVICE RS ON RS.SERVICEID = R.SERVICEID
   WHERE ABS(DATEDIFF(SECOND FROM PAST_IN_UTC(R.TIMEUPDATED) TO UTC_NOW())) >
         COALESCE(NULLIF(RS.RECEIVETIMEOUT, 0),
                  BOUNDED_SETTING('Default receive timeout(sec) value', 60, 10, 2147483647))
   ORDER BY R.ADDEDGENID ROWS ?)";

class TReceiveService : public TZRSecureRemoteADODataModule, public IReceiveService {
 public:
  void ExecuteReceiveTimeout(int MaxReceiveRecordsPerTry) override {
    struct Received {
      int service;
      std::string study;
      DbValue title;  // none where the caller didn't tell it
    };
    std::vector<Received> complete;
    for (OpenQuery row(*this, {kCompleteSql, MaxReceiveRecordsPerTry}); row.Fetch();) {
      complete.push_back(
          {static_cast<int>(row[0].AsInteger()), row[1].AsString(), row[2].AsValue()});
    }
    for (const Received& each : complete) {
      try {
        Retry(5, [&] {
          Call(*this, "SET_STUDYSTATUS_RECEIVECOMPLETE",
               {{"SERVICEID", each.service},
                {"STUDYINSTANCEUID", each.study},
                {"AETITLE", each.title}});
        });
      } catch (const std::exception& failure) {
        LogMsgFmt("TReceiveService.ExecuteReceiveTimeout - %s: %s", each.study, failure.what());
      }
    }
  }

  // The list is worked off by the operation above.
  void ProcessReceiveList(int, bool& ProcessCompleted) override { ProcessCompleted = true; }
};

const ServiceRegistration<TReceiveService> registration{"ReceiveService"};

const StationTask receive_timeout{"Receive time-out", &TConfigSystem::ProcTrackerInterval,
                                  [](const ServiceConnection& station) {
                                    CoReceiveService(station).ExecuteReceiveTimeout(100);
                                    return true;
                                  }};

}  // namespace
}  // namespace station
