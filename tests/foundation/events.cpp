#include "foundation/events.h"

#include <stdexcept>
#include <string>
#include <vector>

#include "gtest/gtest.h"

namespace station {
namespace {

TEST(Events, HandlersMayChangeTheListWhileItFires) {
  TZREvent<int> event;
  std::string calls;
  Subscription second, third, late;
  Subscription first = event.Hook([&](int value) {
    calls += "1:" + std::to_string(value) + " ";
    first.reset();
    third.reset();
    late = event.Hook([&](int) { calls += "late "; });
  });
  second = event.Hook([&](int) { calls += "2 "; });
  third = event.Hook([&](int) { calls += "3 "; });

  event.Fire(7);
  EXPECT_EQ(calls, "1:7 2 ");
  EXPECT_EQ(event.HandlerCount(), 2u);
  event.Fire(8);
  EXPECT_EQ(calls, "1:7 2 2 late ");
}

TEST(Events, FiringAgainFromAHandlerAndUnhookingAll) {
  TZREvent<> event;
  int outer = 0;
  int inner = 0;
  const Subscription first = event.Hook([&] {
    if (++outer == 1) event.Fire();
  });
  const Subscription second = event.Hook([&] {
    if (++inner == 3) event.UnhookAll();
  });
  const Subscription third = event.Hook([&] { ++inner; });
  event.Fire();
  EXPECT_EQ(outer, 2);
  EXPECT_EQ(inner, 3);  // both in the nested firing, then the second alone
  EXPECT_EQ(event.HandlerCount(), 0u);

  int calls = 0;
  Subscription once = event.Hook([&] {
    once.reset();
    if (++calls < 5) event.Fire();
  });
  event.Fire();
  EXPECT_EQ(calls, 1);
}

TEST(Events, WhatIsHookedInPlaceOfAllOthersWaitsForTheNextFiring) {
  TZREvent<> event;
  int calls = 0;
  std::vector<Subscription> later;
  const Subscription first = event.Hook([&] {
    event.UnhookAll();
    for (int i = 0; i < 3; ++i) later.push_back(event.Hook([&] { ++calls; }));
  });
  const Subscription second = event.Hook([&] { calls += 100; });
  event.Fire();
  EXPECT_EQ(calls, 0);
  event.Fire();
  EXPECT_EQ(calls, 3);
}

TEST(Events, AFailingHandlerLeavesTheEventUsable) {
  TZREvent<> event;
  int calls = 0;
  Subscription failing = event.Hook([] { throw std::runtime_error("no"); });
  const Subscription other = event.Hook([&] { ++calls; });
  EXPECT_THROW(event.Fire(), std::runtime_error);
  failing.reset();
  event.Fire();
  EXPECT_EQ(calls, 1);
}

TEST(Events, KeysAreFiredApart) {
  TZREventManager<std::pair<int, int>> manager;
  int calls = 0;
  const Subscription subscription = manager.RegisterEvent({0x10, 0x10}, [&] { ++calls; });
  manager.FireEvents({0x10, 0x20});
  EXPECT_EQ(calls, 0);
  manager.FireEvents({0x10, 0x10});
  EXPECT_EQ(calls, 1);
}

}  // namespace
}  // namespace station
