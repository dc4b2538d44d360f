#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <exception>
#include <memory>
#include <thread>
#include <vector>

#include "platform/lock.h"

namespace station {
namespace {

struct Job {
  const std::function<void(int)>& work;
  const int count;
  std::atomic<int> next = 0;
  std::atomic<int> left = count;  // calls that are not done
  std::atomic<bool> failed = false;
  std::exception_ptr failure;  // of the call that failed first

  void Run() {
    for (int i; (i = next.fetch_add(1)) < count;) {
      try {
        if (!failed) work(i);
      } catch (...) {
        if (!failed.exchange(true)) failure = std::current_exception();
      }
      if (left.fetch_sub(1) == 1) left.notify_all();
    }
  }
};

class Pool {
 public:
  Pool() {
    for (int i = 1; i < ParallelThreads(); ++i)
      threads_.emplace_back([this](std::stop_token stop) { Serve(stop); });
  }

  void Offer(const std::shared_ptr<Job>& job) {
    {
      const MutexLock lock(mutex_);
      const int helpers = std::min<int>(job->count - 1, threads_.size());
      jobs_.insert(jobs_.end(), helpers, job);
    }
    for (int i = 1; i < job->count; ++i) offered_.notify_one();
  }

 private:
  void Serve(std::stop_token stop) {
    MutexLock lock(mutex_);
    while (offered_.wait(lock, stop, [this]() REQUIRES(mutex_) { return !jobs_.empty(); })) {
      const std::shared_ptr<Job> job = std::move(jobs_.front());
      jobs_.pop_front();
      lock.unlock();
      job->Run();
      lock.lock();
    }
  }

  Mutex mutex_;
  std::condition_variable_any offered_;
  std::deque<std::shared_ptr<Job>> jobs_ GUARDED_BY(mutex_);
  std::vector<std::jthread> threads_;
};

}  // namespace

int ParallelThreads() {
  return std::max(1u, std::thread::hardware_concurrency());
}

void ParallelFor(int count, const std::function<void(int)>& work) {
  if (count <= 0) return;
  if (count == 1) return work(0);
  static Pool& pool = *new Pool;  // a forked process that ends has none of its threads
  // A helper may still look at the job when all its calls are done.
  const std::shared_ptr<Job> job(new Job{work, count});
  pool.Offer(job);
  job->Run();
  for (int left; (left = job->left) > 0;) job->left.wait(left);
  if (job->failure) std::rethrow_exception(job->failure);
}

void ParallelRows(int count, int samples_per_row, const std::function<void(int, int)>& work) {
  constexpr std::int64_t kWorthAThread = 512 * 1024;  // waking one costs as much as 0.1 ms of work
  const auto parts = static_cast<int>(std::clamp<std::int64_t>(
      std::int64_t(count) * samples_per_row / kWorthAThread, 1, ParallelThreads()));
  const auto start = [&](int part) { return static_cast<int>(std::int64_t(count) * part / parts); };
  ParallelFor(parts, [&](int part) { work(start(part), start(part + 1)); });
}

}  // namespace station
