#include "imaging/suv.h"

#include <gtest/gtest.h>

namespace station {
namespace {

TEST(SUV, ActivityByWhatIsKnownOfTheBody) {
  UptakeData data{.TotalDose = 140e6,
                  .HalfLife = 3600,
                  .StartDate = "20240201",
                  .StartTime = "233000",
                  .SeriesDate = "20240202",
                  .SeriesTime = "003000",
                  .Height = 170,
                  .Weight = 70,
                  .Sex = "F"};
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBw, data), 1000, 0.01) << "one half-life later";
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtLbm, data), 70e6 / (1.07 * 70 - 25.09) / 1000, 1);
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBsa, data), 70e6 / 1.81 / 10000, 10);

  data.Sex = "O";
  EXPECT_FALSE(ActivityOfSUV(TSUVType::suvtLbm, data));
  data.Height = 0;
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtLbm, data), 1000, 0.01) << "by weight";
  data.StartTime = "noon";
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBw, data), 2000, 0.01) << "without decay";
  data.Weight = 0;
  EXPECT_FALSE(ActivityOfSUV(TSUVType::suvtBw, data));
}

}  // namespace
}  // namespace station
