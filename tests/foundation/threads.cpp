/*
 * Exercises three kinds of thread: one that runs a body once, a controlled one that is started for
 * unit after unit of work, and a timer that repeats a call. The bodies run on the thread under
 * test and report back through captured locals. Latches and condition variables tell a test when
 * the other side has got somewhere, and plain variables are read once the thread has ended or
 * stopped, so that they need no lock then.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <latch>
#include <mutex>

#include "foundation/controlled_thread.h"
#include "foundation/exceptions.h"
#include "foundation/thread_timer.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(Thread, RunsOnceAndEndsWhenAsked) {
  int runs = 0;
  std::latch running(1);
  TZRThread thread("Test", [&](std::stop_token stop) {
    ++runs;
    running.count_down();
    std::mutex mutex;
    std::unique_lock lock(mutex);
    // The predicate is false for good, so a stop request is what ends this wait. Shutdown has to
    // make that request, or the test would hang.
    std::condition_variable_any().wait(lock, stop, [] { return false; });
  });
  EXPECT_FALSE(thread.IsThreadRunning());
  EXPECT_EQ(GetThread(0), nullptr);
  thread.Start();
  // A second Start must not run the body again; the count of 1 at the end shows it.
  thread.Start();
  running.wait();
  EXPECT_TRUE(thread.IsThreadRunning());
  EXPECT_EQ(GetThread(thread.ThreadID()), &thread);
  EXPECT_EQ(thread.Shutdown(), tsFinished);
  EXPECT_FALSE(thread.IsThreadRunning());
  EXPECT_EQ(runs, 1);
}

TEST(Thread, NeverRunsWhenEndedBeforeItsStart) {
  bool ran = false;
  TZRThread thread("Test", [&](std::stop_token) { ran = true; });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(thread.Shutdown(1min), tsFinished);
  // Shutdown may take up to a minute. Staying below 30s shows that it didn't wait out its limit
  // for a thread that was never started.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
  thread.Start();
  EXPECT_EQ(thread.Shutdown(), tsFinished);
  EXPECT_FALSE(ran);
}

TEST(Thread, OnlyFailuresReachTheSystemLog) {
  std::vector<std::string> system_log;
  // The log throws as well, so a failure to report a failure must not escape from the thread or
  // change its flag.
  SetSystemLog([&](std::string_view message) {
    system_log.emplace_back(message);
    throw std::runtime_error("the database is gone");
  });
  // Taking the exception by auto keeps its own type, so the body throws an EAbort and not a copy
  // cut down to a base class.
  const auto fails_with = [](auto exception) {
    TZRThread thread("Test", [&](std::stop_token) { throw exception; });
    thread.Start();
    while (thread.IsThreadRunning()) std::this_thread::yield();
    return thread.ExceptionFlag();
  };
  EXPECT_FALSE(fails_with(EAbort("cancelled")));
  EXPECT_FALSE(fails_with(ETransferTerminated("cancelled")));
  EXPECT_TRUE(fails_with(std::runtime_error("disk full")));
  EXPECT_THAT(system_log, ElementsAre("disk full"));
  // The callback refers to the local vector and must be gone before that is.
  SetSystemLog(nullptr);
}

// A thread that doesn't listen is left alone with what it uses; its owner goes on.
TEST(Thread, OutlivesItsOwnerWhenItDoesNotEnd) {
  // The body holds this by shared_ptr because it runs on after the block of its owner. Locals
  // captured by reference would have to outlive a thread that nobody joins.
  struct Shared {
    std::latch running{1};
    std::latch may_end{1};
    std::promise<void> ended;
  };
  const auto shared = std::make_shared<Shared>();
  auto ended = shared->ended.get_future();
  {
    TZRThread thread("Test", [shared](std::stop_token) {
      shared->running.count_down();
      shared->may_end.wait();
      shared->ended.set_value();
    });
    thread.Start();
    shared->running.wait();
    // The body ignores its stop token, so the first call runs out of time and the second gives the
    // thread up. Only then can the owner be destroyed without waiting for it.
    EXPECT_EQ(thread.Shutdown(0ms), tsTimeout);
    EXPECT_EQ(thread.Shutdown(0ms), tsAbandoned);
  }
  // The body is let go after the owner's end, and the future proves that it still reached its last
  // line.
  shared->may_end.count_down();
  EXPECT_EQ(ended.wait_for(10s), std::future_status::ready);
}

TEST(ControlledThread, StepsOfTwoUnitsOfWork) {
  std::vector<std::string> steps;
  {
    int units = 0;
    TZRControlledThread thread("Test", {.PerformWork =
                                            [&](std::stop_token) {
                                              steps.push_back("work");
                                              // The first unit throws and the second must still
                                              // come: "start" and "work" appear twice below,
                                              // "init" and "cleanup" once.
                                              if (++units == 1)
                                                throw std::runtime_error("does not end the thread");
                                            },
                                        .InitThread = [&] { steps.push_back("init"); },
                                        .CleanupThread = [&] { steps.push_back("cleanup"); },
                                        .DoThreadStart = [&] { steps.push_back("start"); }});
    EXPECT_TRUE(thread.TryWaitForStop(0ms));
    thread.PerformWorkStart();
    thread.WaitForStop();
    EXPECT_FALSE(thread.IsActive());
    EXPECT_TRUE(thread.TryStart(10s));
    thread.WaitForStop();
    EXPECT_EQ(thread.Shutdown(), tsFinished);
    EXPECT_FALSE(thread.TryStart(0ms));
  }
  // Read after the block has destroyed the thread, as the callbacks fill the vector without a
  // lock.
  EXPECT_THAT(steps, ElementsAre("init", "start", "work", "start", "work", "cleanup"));
}

// Start and the worker's decision to go on may not miss each other: what is put into the queue
// before a call of StartIfNotActive is done without another call.
TEST(ControlledThread, DrainsAQueueFromManyOwners) {
  constexpr int kOwners = 4;
  constexpr int kTasks = 5000;
  std::mutex protect;
  std::deque<int> queue;
  std::atomic<int> done = 0;
  TZRControlledThread thread("Test", {.PerformWork =
                                          [&](std::stop_token) {
                                            const std::lock_guard lock(protect);
                                            // A unit takes at most one task, and finding none is
                                            // no error.
                                            if (queue.empty()) return;
                                            queue.pop_front();
                                            ++done;
                                          },
                                      .DoThreadDeactivate =
                                          [&] {
                                            const std::lock_guard lock(protect);
                                            // True means that work is left, which keeps the worker
                                            // going without another start.
                                            return !queue.empty();
                                          }});
  {
    // The threads join at the end of the block, so all 4 * 5000 = 20000 tasks are queued before
    // the wait below.
    std::vector<std::jthread> owners;
    for (int owner = 0; owner < kOwners; ++owner) {
      owners.emplace_back([&] {
        for (int task = 0; task < kTasks; ++task) {
          {
            const std::lock_guard lock(protect);
            queue.push_back(task);
          }
          thread.StartIfNotActive();
        }
      });
    }
  }
  thread.WaitForStop();
  EXPECT_EQ(done, kOwners * kTasks);
}

TEST(ControlledThread, DoesNotQueueUnitsBehindALongOne) {
  std::atomic<int> units = 0;
  std::latch may_end(1);
  TZRControlledThread thread("Test", {.PerformWork = [&](std::stop_token) {
                               ++units;
                               may_end.wait();
                             }});
  thread.PerformWorkStart();
  // The first unit is held at the latch, so this start finds the worker active. It succeeds but
  // must not leave a second unit behind, hence the count of 1 at the end.
  EXPECT_TRUE(thread.TryStart(20ms));
  EXPECT_FALSE(thread.TryWaitForStop(0ms));
  // Polled, since the unit must first have run for longer than 10ms.
  EXPECT_TRUE(Eventually([&] { return thread.IsThreadStuck(10ms); }));
  EXPECT_FALSE(thread.IsThreadStuck(1min));
  may_end.count_down();
  thread.WaitForStop();
  EXPECT_EQ(units, 1);
  EXPECT_EQ(thread.GetPerformWorkTimeInMS(), 0ms);
}

TEST(ControlledThread, NobodyWaitsForAWorkerThatCouldNotBegin) {
  TZRControlledThread thread("Test",
                             {.PerformWork = [](std::stop_token) { ADD_FAILURE(); },
                              .InitThread = [] { throw std::runtime_error("no connection"); }});
  thread.PerformWorkStart();
  // Would hang if a worker whose InitThread threw were still counted as active.
  thread.WaitForStop();
  thread.Shutdown();
  EXPECT_TRUE(thread.ExceptionFlag());
}

// The handler runs on the timer's thread, so the count and the time are changed under the lock and
// announced from there.
class ThreadTimerTest : public testing::Test {
 protected:
  void WaitForCalls(int count) {
    std::unique_lock lock(protect);
    EXPECT_TRUE(changed.wait_for(lock, 1min, [&] { return calls >= count; }));
  }
  void Count() {
    const std::lock_guard lock(protect);
    ++calls;
    last_call = std::chrono::steady_clock::now();
    changed.notify_all();
  }

  std::mutex protect;
  std::condition_variable changed;
  int calls = 0;
  std::chrono::steady_clock::time_point last_call;
};

TEST_F(ThreadTimerTest, CallsOnAfterAFailureUntilStopped) {
  TZRThreadTimer timer("Test", 1ms, [&](std::stop_token) {
    Count();
    throw std::runtime_error("does not end the timer");
  });
  timer.StartTimer();
  WaitForCalls(3);
  timer.WaitForStop();
  // Read without the lock, since no handler runs once WaitForStop has returned.
  const int before = calls;
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(calls, before);
  EXPECT_FALSE(timer.IsActive());
  timer.StartTimer();
  WaitForCalls(before + 1);
  EXPECT_EQ(timer.Shutdown(), tsFinished);
  EXPECT_FALSE(timer.IsActive());
}

TEST_F(ThreadTimerTest, StopsFromItsHandler) {
  std::latch stopped(1);
  // With an interval of 0ms the next call would follow at once, so a Stop from inside the handler
  // that came too late would show as a second call.
  TZRThreadTimer timer("Test", 0ms, [&](std::stop_token) {
    Count();
    timer.Stop();
    stopped.count_down();
  });
  timer.StartTimer();
  stopped.wait();
  std::this_thread::sleep_for(20ms);
  EXPECT_EQ(calls, 1);
}

TEST_F(ThreadTimerTest, IntervalCountsFromTheLastReset) {
  TZRThreadTimer timer("Test", 1h, [&](std::stop_token) { Count(); });
  timer.StartTimer(1ms);
  WaitForCalls(1);
  timer.WaitForStop();
  // Resetting a stopped timer must not start it.
  timer.ResetTimer();
  EXPECT_FALSE(timer.IsActive());
  auto last_reset = std::chrono::steady_clock::now();
  timer.StartTimer();
  timer.SetTimerInterval(1s);
  // Ten resets 40ms apart last about 400ms. Without them the call would come 1s after the start,
  // some 600ms after the last reset, and the final check would fail.
  for (int i = 0; i < 10; ++i) {
    std::this_thread::sleep_for(40ms);
    // Taken before the reset, so that the time measured from it can't come out shorter than the
    // interval.
    const auto reset = std::chrono::steady_clock::now();
    timer.ResetTimer();
    const std::lock_guard lock(protect);
    if (calls > 1) break;  // this thread stood still for the whole interval
    last_reset = reset;
  }
  WaitForCalls(2);
  timer.WaitForStop();
  EXPECT_GE(last_call - last_reset, 1s);
}

}  // namespace
}  // namespace station
