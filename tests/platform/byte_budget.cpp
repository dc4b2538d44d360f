#include "platform/byte_budget.h"

#include <gtest/gtest.h>

#include <future>
#include <optional>

namespace station {
namespace {

TEST(ByteBudget, SharesWaitForEachOtherButTheOldestGoesOn) {
  ByteBudget budget(10);
  std::optional<ByteBudget::Share> oldest(std::in_place, budget);
  ByteBudget::Share other(budget);
  oldest->Grow(4);
  other.Grow(4);
  auto growing = std::async(std::launch::async, [&] { other.Grow(4); });
  EXPECT_EQ(growing.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  oldest->Grow(100);
  oldest.reset();
  growing.get();
}

}  // namespace
}  // namespace station
