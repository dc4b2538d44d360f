#include "foundation/linked_list.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace station {
namespace {

TEST(LinkedList, KeepsTheOrder) {
  TZRThreadSafeInterfaceLinkedList<int> list;
  EXPECT_EQ(list.Dequeue(), nullptr);
  for (int i = 1; i <= 3; ++i) list.Enqueue(std::make_shared<int>(i));
  EXPECT_EQ(*list.Find([](int item) { return item > 1; }), 2);
  EXPECT_EQ(list.Find([](int item) { return item > 3; }), nullptr);
  EXPECT_EQ(list.GetCount(), 3);
  EXPECT_EQ(*list.Dequeue(), 1);
  list.Clear();
  EXPECT_EQ(list.GetCount(), 0);
}

TEST(LinkedList, ThreadsLoseNothing) {
  constexpr int kItems = 20000;
  TZRThreadSafeInterfaceLinkedList<int> list;
  std::atomic<int> taken = 0;
  std::atomic<long> sum = 0;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 3; ++t) {
    threads.emplace_back([&] {
      while (taken < kItems) {
        if (const auto item = list.Dequeue()) {
          sum += *item;
          ++taken;
        }
      }
    });
  }
  for (int i = 1; i <= kItems; ++i) list.Enqueue(std::make_shared<int>(i));
  threads.clear();
  EXPECT_EQ(sum, kItems * (kItems + 1L) / 2);
}

}  // namespace
}  // namespace station
