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

// 02:30 came twice on that night, at +02:00 and again at +01:00. The station keeps to one of them.
TEST(UTCOffset, OfAnHourThatComesTwiceStaysTheSame) {
  const TimeZone vienna("Europe/Vienna");
  const TDateTime twice = EncodeDate(2020, 10, 25) + EncodeTime(2, 30, 0, 0);
  for (const int month : {1, 7}) {
    GetLocalUTCOffset(EncodeDate(2020, month, 31));
    EXPECT_EQ(GetLocalUTCOffset(twice), 60) << month;
  }
}

}  // namespace
}  // namespace station
