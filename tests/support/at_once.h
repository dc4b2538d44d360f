#pragma once

#include <exception>
#include <latch>
#include <string>
#include <thread>
#include <vector>

namespace station {

// Calls work(0), work(1) and so on at the same moment, and returns what the failures said.
template <class Work>
std::vector<std::string> AtOnce(int count, Work work) {
  std::latch start(count);
  std::vector<std::string> outcomes(count);
  std::vector<std::jthread> threads;
  for (int i = 0; i < count; ++i) {
    threads.emplace_back([&, i] {
      start.arrive_and_wait();
      try {
        work(i);
      } catch (const std::exception& failure) {
        outcomes[i] = failure.what();
      }
    });
  }
  threads.clear();
  std::erase(outcomes, "");
  return outcomes;
}

}  // namespace station
