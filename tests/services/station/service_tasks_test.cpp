#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "contract/service_tasks_service.h"
#include "foundation/dates.h"
#include "services/station/scheduled_work.h"
#include "tests/services/during_change.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"
#include "tests/support/time_zone.h"

namespace station {
namespace {

class ServiceTasksTest : public ServiceTest {
 protected:
  static bool IsDue() {
    bool started = false;
    RunScheduled("AUTO DELETE", [&] { started = true; });
    return started;
  }
};

TEST_F(ServiceTasksTest, TheScheduleSaysWhenATaskRuns) {
  const struct {
    int frequency;
    double started_ago;   // the time of day that is set, in hours before now
    double last_run_ago;  // in days; 0: never, below: the clock was ahead
    bool is_due;
  } cases[] = {
      {0, 0.1, 0, false},      {1, 0.1, 0, true},        {1, 0.1, 1, true},
      {1, 2, 0, false},        {2, 0.1, 6, false},       {2, 0.1, 7, true},
      {3, 0.1, 29, false},     {3, 0.1, 30, true},       {4, 12, 0.9 / 24, false},
      {4, 12, 1.1 / 24, true}, {5, 12, 1.9 / 24, false}, {6, 12, 4.1 / 24, true},
      {7, 0.1, 0, false},      {2, 0.1, 6.4, true},      {1, 0.1, -60, true},
      {4, 12, -60, true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(testing::Message() << test.frequency << " " << test.last_run_ago);
    TServiceTaskInfoList tasks;
    TServiceTaskInfo& task = tasks.Add();
    task.Name = "AUTO DELETE";
    task.Frequency = test.frequency;
    task.StartTime = GetTimeOfDay(Now() - test.started_ago / 24);
    EXPECT_EQ(CoServiceTasksService(FrontEnd()).PostServiceTasks(tasks).Status,
              TDBResultStatus::dbrsSuccess);
    Execute("UPDATE SERVICETASKS SET LASTRUN = :LASTRUN",
            {{"LASTRUN", test.last_run_ago != 0 ? DbValue(Now() - test.last_run_ago) : DbValue()}});
    EXPECT_EQ(IsDue(), test.is_due);
    EXPECT_FALSE(IsDue());  // not twice
  }
  Execute("UPDATE SERVICETASKS SET FORCERUN = 'Y', FREQ = 0");
  EXPECT_TRUE(IsDue());
  EXPECT_FALSE(IsDue());
}

// Somewhere a day has just begun. The database asks for its time zone when it is opened first.
struct WhereADayBegins {
  static std::string Name() {
    const int hour = static_cast<int>(GetTimeOfDay(NowUTC()) * 24);
    return hour <= 12 ? fmt::format("Etc/GMT+{}", hour) : fmt::format("Etc/GMT-{}", 24 - hour);
  }
  const TimeZone there{Name().c_str()};
};
class MidnightTest : private WhereADayBegins, public ServiceTasksTest {};

TEST_F(MidnightTest, WhatStartsBeforeItMayStartBehindIt) {
  if (std::getenv("STATION_TEST_SERVER")) GTEST_SKIP() << "A server has a time zone of its own";
  if (GetTimeOfDay(Now()) * 24 > 0.97) GTEST_SKIP() << "It may start for an hour";
  Execute(
      "UPDATE SERVICETASKS SET FREQ = 1, STARTTIME = TIMESTAMP '1899-12-30 23:59',"
      " LASTRUN = DATEADD(-1 DAY TO CAST('NOW' AS TIMESTAMP))");
  EXPECT_TRUE(IsDue());
  EXPECT_FALSE(IsDue());
}

// In opposite orders, as two forms may list them.
TEST_F(ServiceTasksTest, SeveralMaySaveTheScheduleAtOnce) {
  const TServiceTaskInfoList tasks = CoServiceTasksService(FrontEnd()).GetServiceTasks();
  TServiceTaskInfoList reversed = tasks;
  std::ranges::reverse(reversed.Elements());
  reversed.Elements().emplace_back();  // a sender may leave out single ones
  for (int round = 0; round < 5; ++round) {
    AtOnce(4, [&](int i) {
      EXPECT_EQ(
          CoServiceTasksService(FrontEnd()).PostServiceTasks(i % 2 ? tasks : reversed).ErrorMessage,
          "");
    });
  }
}

TEST_F(ServiceTasksTest, AnOlderScheduleKeepsWhatAColleagueHasPlanned) {
  CoServiceTasksService service(LogIn(TestDatabase::kAdministrator));
  CoServiceTasksService colleague(LogIn(TestDatabase::kAdministrator));
  TServiceTaskInfoList older = service.GetServiceTasks(), newer = older;
  ASSERT_GT(older.size(), 1);
  colleague.GetServiceTasks();
  newer[0].Frequency = 3;
  EXPECT_EQ(colleague.PostServiceTasks(newer).ErrorMessage, "");
  for (const int frequency : {1, 2}) {
    older[1].Frequency = frequency;
    EXPECT_EQ(service.PostServiceTasks(older).ErrorMessage, "");
    const TServiceTaskInfoList stored = colleague.GetServiceTasks();
    EXPECT_EQ(stored[0].Frequency, 3);
    EXPECT_EQ(stored[1].Frequency, frequency);
  }

  // One by one, too.
  for (const auto& [task, frequency] : {std::pair{0, 5}, {1, 0}}) {
    TServiceTaskInfoList changed;
    changed.Add(older[task]).Frequency = frequency;
    EXPECT_EQ(service.PostServiceTasks(changed).ErrorMessage, "");
    EXPECT_EQ(colleague.GetServiceTasks()[task].Frequency, frequency);
  }

  // And at the same moment.
  DuringChange("UPDATE SERVICETASKS SET FREQ = 6 WHERE TASKNAME = 'AUTO DELETE'", [&] {
    TServiceTaskInfoList changed = service.GetServiceTasks();
    EXPECT_EQ(changed[0].Name, "AUTO DELETE");
    changed[1].Frequency = 4;
    EXPECT_EQ(service.PostServiceTasks(changed).ErrorMessage, "");
  });
  EXPECT_EQ(colleague.GetServiceTasks()[0].Frequency, 6);
  EXPECT_EQ(colleague.GetServiceTasks()[1].Frequency, 4);
}

// Or an administrator who has mistyped it would wait for it until the disks are full.
TEST_F(ServiceTasksTest, AnUnknownTaskIsRefused) {
  CoServiceTasksService service(FrontEnd());
  TServiceTaskInfoList tasks;
  tasks.Add(service.GetServiceTasks()[0]).Frequency = 6;
  tasks.Add().Name = "AUTODELETE";
  EXPECT_EQ(service.PostServiceTasks(tasks).ErrorMessage, "The station has no task AUTODELETE");
  EXPECT_EQ(service.GetServiceTasks()[0].Frequency, 0);  // all or nothing
}

TEST_F(ServiceTasksTest, TasksTellHowTheyWent) {
  CoServiceTasksService service(FrontEnd());
  EXPECT_EQ(service.GetServiceTasks()[0].LastRun, kNoDate);
  Execute("UPDATE SERVICETASKS SET FORCERUN = 'Y', STARTTIME = TIMESTAMP '2026-01-02 06:00'");
  EXPECT_THROW(RunScheduled("AUTO DELETE", [] { throw std::runtime_error("disk"); }),
               std::runtime_error);
  const TServiceTaskInfoList tasks = service.GetServiceTasks();
  EXPECT_EQ(tasks[0].Status, "FAILED");
  EXPECT_NEAR(tasks[0].LastRun, Now(), 0.01);
  EXPECT_EQ(tasks[0].StartTime, 0.25);

  service.CollectGarbage();
}

}  // namespace
}  // namespace station
