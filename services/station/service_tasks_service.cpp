// The schedule of the station's maintenance, and the upkeep of the tables that are written most.

#include <utility>

#include "contract/service_tasks_service.h"
#include "foundation/dates.h"
#include "foundation/log.h"
#include "host/exceptions.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "host/station_task.h"
#include "services/base/rows.h"
#include "services/base/shown_forms.h"
#include "services/base/table.h"

namespace station {
namespace {

constexpr SqlName kQueues[] = {"SIGNQUEUE",
                               "TRANSMITSTUDYLIST",
                               "TRANSMITLIST",
                               "REPLICATIONSTUDYQUEUE",
                               "REPLICATIONOBJECTQUEUE",
                               "REQUESTLIST",
                               "ARCHIVESTUDYQUEUE",
                               "ARCHIVEOBJECTQUEUE",
                               "PRINTQUEUE",
                               "FAXPOSTQUEUE",
                               "EMAILQUEUE",
                               "MIRTH_HL7_QUEUE"};

ShownLists task_lists{TServiceTaskInfo::Type, "Name"};

class TServiceTasksService : public TZRSecureRemoteADODataModule, public IServiceTasksService {
 public:
  TServiceTaskInfoList GetServiceTasks() override {
    const TServiceTaskInfoList tasks = ReadTasks();
    task_lists.Note(SessionGUID(), tasks);
    return tasks;
  }

  // Of two who save at once, the second one waits, and then sees what the first one has changed.
  // Callers may leave out single tasks.
  TDBPostResultInfo PostServiceTasks(const TServiceTaskInfoList& ServiceTaskList) override {
    TServiceTaskInfoList stored;
    const TDBPostResultInfo result = WriteBesideOthers([&](TDBPostResultInfo&) {
      Value<int>(*this, "SELECT FIRST 1 1 FROM SERVICETASKS ORDER BY TASKNAME WITH LOCK");
      stored = ReadTasks();
      TServiceTaskInfoList tasks = ServiceTaskList;
      std::erase_if(tasks.Elements(), [](const RecordPointer& task) { return !task.Get(); });
      task_lists.Update(SessionGUID(), tasks, stored);
      for (const TServiceTaskInfo& task : std::as_const(tasks)) {
        const auto found =
            Execute(*this, {"UPDATE SERVICETASKS SET STARTTIME = ?, FREQ = ? WHERE TASKNAME = ?",
                            task.StartTime, task.Frequency, task.Name});
        if (found == 0) throw EZRRemoteException("The station has no task " + task.Name);
      }
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      task_lists.NoteAgain(SessionGUID(), ServiceTaskList, stored);
    }
    return result;
  }

  // The database drops old versions of rows when somebody reads past them. In queues, whose rows
  // come and go, nobody does until it takes long.
  void CollectGarbage() override {
    for (const SqlName queue : kQueues) {
      LogMsgFmt("TServiceTasksService.PerformGarbageCollectionOnTable - TableName: %s, Count: %d",
                queue.Text(),
                Value<int>(*this, Sql("SELECT COUNT(*) AS RECORDCOUNT FROM %s", queue)).value());
    }
  }

 private:
  TServiceTaskInfoList ReadTasks() {
    return Rows<TServiceTaskInfoList>(
        *this,
        "SELECT TASKNAME AS NAME, FREQ AS FREQUENCY, STARTTIME, LASTRUN, STATUS FROM SERVICETASKS",
        [](const DbStatement&, TServiceTaskInfo& task) {
          task.StartTime = GetTimeOfDay(task.StartTime);
        });
  }
};

const ServiceRegistration<TServiceTasksService> registration{"ServiceTasksService"};

const StationTask garbage_collection{"Garbage collection",
                                     &TConfigSystem::GarbageCollectionInterval,
                                     [](const ServiceConnection& station) {
                                       CoServiceTasksService(station).CollectGarbage();
                                       return true;
                                     },
                                     std::chrono::minutes(1)};

}  // namespace
}  // namespace station
