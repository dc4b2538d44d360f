#include "dicomlib/codec/worker_pool.h"

#include <pthread.h>

#include <algorithm>

namespace quennic {
namespace {

thread_local bool on_worker = false;

std::mutex pool_mutex;       // guards pool
WorkerPool* pool = nullptr;  // never destroyed: its threads run until the process ends

// A forked process has none of the threads and needs a pool of its own.
[[maybe_unused]] const int fork_watch =
    pthread_atfork([] { pool_mutex.lock(); }, [] { pool_mutex.unlock(); },
                   [] {
                     pool = nullptr;
                     pool_mutex.unlock();
                   });

}  // namespace

WorkerPool& WorkerPool::shared() {
  const std::lock_guard lock(pool_mutex);
  if (!pool) pool = new WorkerPool;
  return *pool;
}

bool WorkerPool::is_worker() {
  return on_worker;
}

WorkerPool::WorkerPool() {
  for (unsigned i = 0; i < std::max(std::thread::hardware_concurrency(), 1u); ++i)
    threads_.emplace_back([this] { serve(); });
}

void WorkerPool::submit(std::function<void()> task) {
  {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
  }
  wake_.notify_one();
}

void WorkerPool::serve() {
  on_worker = true;
  std::unique_lock lock(mutex_);
  for (;;) {
    wake_.wait(lock, [this] { return !tasks_.empty(); });
    const std::function<void()> task = std::move(tasks_.front());
    tasks_.pop_front();
    lock.unlock();
    task();
    lock.lock();
  }
}

}  // namespace quennic
