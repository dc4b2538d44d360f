#include "services/base/station_turn.h"

#include "tests/services/service_test.h"

namespace station {
namespace {

using StationTurnTest = ServiceTest;

TEST_F(StationTurnTest, EachTaskIsDoneOnceAtATime) {
  int count = 0;
  const auto work = [&] { return ++count < 0; };
  EXPECT_FALSE(InTurn("VOLUME MOVE", [&] {
    EXPECT_TRUE(InTurn("VOLUME MOVE", work));
    EXPECT_EQ(count, 0);
    return InTurn("OBJECT BACKUP", work);
  }));
  EXPECT_FALSE(InTurn("VOLUME MOVE", work));
  EXPECT_EQ(count, 2);
}

}  // namespace
}  // namespace station
