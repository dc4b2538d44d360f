/*
 * Runs the same 100 jobs on the shared pool before and after fork(); the child hands its count
 * back as its exit status.
 */
#include "dicomlib/codec/worker_pool.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>

namespace quennic {
namespace {

// Python's multiprocessing forks with the library at work.
TEST(WorkerPool, WorksInAForkedProcessToo) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "A fork beside working threads copies the locks of the sanitizer's allocator";
#endif
  const auto work = [] {
    std::atomic<int> done = 0;
    WorkerPool::shared().run(
        100, [](std::size_t, WorkerPool::Bytes&) {},
        [&](std::size_t, const WorkerPool::Bytes&) { ++done; });
    return done.load();
  };
  // The parent goes first, so the pool is already in use when fork() copies the process.
  EXPECT_EQ(work(), 100);
  const pid_t child = fork();
  if (child == 0) {
    // Should run() hang in the child, SIGALRM ends it; waitpid() then returns and WIFEXITED is
    // false.
    alarm(20);
    _exit(work());
  }
  int status = 0;
  waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status));
  EXPECT_EQ(WEXITSTATUS(status), 100);
}

}  // namespace
}  // namespace quennic
