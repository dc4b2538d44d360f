#include "foundation/numbers.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>

#include "foundation/random.h"

namespace station {
namespace {

using testing::ElementsAre;

TEST(Numbers, WritesTheFixedFormat) {
  const struct {
    double value;
    int precision;
    std::string expected;
  } cases[] = {
      {1.5, 15, "1.5"},          {0.1 + 0.2, 15, "0.3"}, {-1234567.25, 15, "-1234567.25"},
      {1e20, 15, "1E20"},        {1.5e-7, 15, "1.5E-7"}, {0.0001, 15, "0.0001"},
      {1234.5678, 6, "1234.57"}, {1e6, 3, "1E6"},        {0, 15, "0"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FloatToStrFixedFormat(c.value, c.precision), c.expected);
    EXPECT_EQ(StrToFloatFixedFormat(c.expected), std::stod(c.expected));
  }
}

TEST(Numbers, ReadsPointsAndCommas) {
  for (const auto read : {StrToFloatFixedFormat, ZRStrToFloat}) {
    EXPECT_EQ(read("1,5"), 1.5);
    EXPECT_EQ(read(" +1.5 "), 1.5);
    EXPECT_EQ(read("-.5e2"), -50);
    for (const char* text : {"", "abc", "1,234.5", "1.5x", "nan", "inf", "1e999", "+"}) {
      EXPECT_THROW(read(text), EConvertError) << text;
    }
  }
}

TEST(Numbers, SmallHelpers) {
  EXPECT_EQ(NormalizeAngle(-361), 359);
  EXPECT_EQ(NormalizeAngle(-360), 0);
  EXPECT_EQ(NormalizeAngle(400), 400);
  EXPECT_DOUBLE_EQ(EllipsePerimeter(2, 2), 4 * std::numbers::pi);
  EXPECT_NEAR(EllipsePerimeter(5, 3), 25.526998863398, 1e-9);
  EXPECT_EQ(EllipsePerimeter(5, 0), 0);
  EXPECT_EQ(InvertColorIf(0x0000FF, true), 0xFFFF00u);
}

TEST(Numbers, Statistics) {
  const double values[] = {2, 4, 4, 4, 5, 5, 7, 9};
  const Statistics all = MeanStdDevAndMax(values);
  EXPECT_EQ(all.Mean, 5);
  EXPECT_DOUBLE_EQ(all.StdDev, std::sqrt(32.0 / 7));
  EXPECT_EQ(all.Max, 9);
  EXPECT_EQ(MeanStdDevAndMax({values, 1}).StdDev, 0);
  EXPECT_EQ(MeanStdDevAndMax({}).Max, 0);
  EXPECT_THROW(MeanOfIntegers({}), std::domain_error);
  EXPECT_EQ(MeanOfIntegers(std::vector{2147483647, 2147483647}), 2147483647);
}

TEST(Numbers, SortCarriesIndexesAndKeepsOrder) {
  double values[] = {3, 1, 2, 1, 3};
  int indexes[] = {0, 1, 2, 3, 4};
  MergeSortDoublesWithIndex(values, indexes);
  EXPECT_THAT(values, ElementsAre(1, 1, 2, 3, 3));
  EXPECT_THAT(indexes, ElementsAre(1, 3, 2, 0, 4));
}

TEST(Random, SequenceFollowsFromTheSeed) {
  TZRSingleThreadRandomGenerator generator(0);
  EXPECT_EQ(generator.Random(100), 0);  // the seed is now 1, then 134775814
  EXPECT_EQ(generator.Random(100), 3);
  for (int i = 0; i < 1000; ++i) {
    EXPECT_EQ(generator.Random(1), 0);
    const int up = generator.Random(2147483647);
    EXPECT_GE(up, 0);
    const int down = generator.Random(-10);
    EXPECT_TRUE(down <= 0 && down > -10);
  }
}

}  // namespace
}  // namespace station
