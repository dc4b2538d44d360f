#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace quennic {

// The threads on which the library decodes and encodes frames side by side: one for each core,
// started with the first task and shared by all objects.
class WorkerPool {
 public:
  static WorkerPool& shared();

  // Whether the calling thread belongs to the pool.
  static bool is_worker();

  using Bytes = std::vector<std::uint8_t>;

  // Does `work` on every one of `count` frames. fetch(i, input) fills in the input of a frame,
  // which may hold that of an earlier one, and take(i, result) gets what work(i, input) returned:
  // both in the order of the frames and on the calling thread, while `work` runs on any. Only a few
  // frames are in memory at a time. The first exception of any of them ends the run and is thrown
  // on.
  template <class Fetch, class Work, class Take>
  void run_in_order(std::size_t count, Fetch fetch, Work work, Take take);

  // The same for work without results.
  template <class Fetch, class Work>
  void run(std::size_t count, Fetch fetch, Work work) {
    run_in_order(
        count, fetch,
        [&](std::size_t i, const Bytes& input) {
          work(i, input);
          return true;
        },
        [](std::size_t, bool) {});
  }

 private:
  WorkerPool();
  void submit(std::function<void()> task);
  void serve();

  std::mutex mutex_;  // guards tasks_
  std::condition_variable wake_;
  std::deque<std::function<void()>> tasks_;
  std::vector<std::thread> threads_;
};

template <class Fetch, class Work, class Take>
void WorkerPool::run_in_order(std::size_t count, Fetch fetch, Work work, Take take) {
  using Result = decltype(work(std::size_t{}, std::declval<const Bytes&>()));
  const std::size_t most = 2 * threads_.size();
  std::vector<Bytes> inputs(std::min(count, most));
  // Tasks use `inputs` and `work`, so none may outlive this call.
  struct Running : std::deque<std::future<Result>> {
    ~Running() {
      for (auto& result : *this) result.wait();
    }
  } running;

  std::size_t taken = 0;
  const auto take_first = [&] {
    std::future<Result> first = std::move(running.front());
    running.pop_front();
    take(taken++, first.get());
  };
  for (std::size_t i = 0; i < count; ++i) {
    if (running.size() == most) take_first();
    Bytes& input = inputs[i % most];
    fetch(i, input);
    auto task = std::make_shared<std::packaged_task<Result()>>(
        [i, &work, &input] { return work(i, std::as_const(input)); });
    running.push_back(task->get_future());
    submit([task] { (*task)(); });
  }
  while (!running.empty()) take_first();
}

}  // namespace quennic
