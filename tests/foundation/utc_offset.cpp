#include "foundation/utc_offset.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

namespace station {
namespace {

TEST(UTCOffset, IsThatOfItsTimeOfTheYear) {
  const char* zone = getenv("TZ");
  const std::string old = zone ? zone : "";
  setenv("TZ", "Europe/Vienna", 1);
  tzset();
  const TDateTime winter = EncodeDate(2020, 1, 31) + 0.5;
  const TDateTime summer = EncodeDate(2020, 7, 31) + 0.5;
  EXPECT_EQ(GetLocalUTCOffset(winter), 60);
  EXPECT_EQ(GetLocalUTCOffset(summer), 120);
  EXPECT_EQ(LocalTimeFromUTC(winter), IncMinutes(winter, 60));
  EXPECT_EQ(LocalTimeFromUTC(summer), IncMinutes(summer, 120));
  zone ? setenv("TZ", old.c_str(), 1) : unsetenv("TZ");
  tzset();
}

}  // namespace
}  // namespace station
