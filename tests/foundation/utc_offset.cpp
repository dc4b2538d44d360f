#include "foundation/utc_offset.h"

#include <gtest/gtest.h>

#include "tests/support/time_zone.h"

namespace station {
namespace {

TEST(UTCOffset, IsThatOfItsTimeOfTheYear) {
  const TimeZone vienna("Europe/Vienna");
  const TDateTime winter = EncodeDate(2020, 1, 31) + 0.5;
  const TDateTime summer = EncodeDate(2020, 7, 31) + 0.5;
  EXPECT_EQ(GetLocalUTCOffset(winter), 60);
  EXPECT_EQ(GetLocalUTCOffset(summer), 120);
  EXPECT_EQ(LocalTimeFromUTC(winter), IncMinutes(winter, 60));
  EXPECT_EQ(LocalTimeFromUTC(summer), IncMinutes(summer, 120));
}

}  // namespace
}  // namespace station
