#include "foundation/date_groups.h"

#include <gmock/gmock.h>

namespace station {
namespace {

using testing::ElementsAre;
using Ranges = TZRDateGroup::Ranges;

std::vector<std::string> Titles(Ranges ranges, TDateTime now) {
  const TZRDateGroup groups(ranges, now);
  std::vector<std::string> titles;
  for (const auto& item : groups.Items()) titles.push_back(item.Title);
  return titles;
}

TEST(DateGroups, NewRanges) {
  // A Wednesday at the start of a month, and a Sunday at its end.
  EXPECT_THAT(Titles(Ranges::New, EncodeDate(2026, 7, 1)),
              ElementsAre("Beyond Next Month", "Next Month", "Later This Month", "Three Weeks Away",
                          "Two Weeks Away", "Next Week", "Sun", "Sat", "Fri", "Tomorrow", "Today",
                          "Yesterday", "Mon", "Last Week", "Two Weeks Ago", "Three Weeks Ago",
                          "Last Month", "Older"));
  EXPECT_THAT(Titles(Ranges::New, EncodeDate(2026, 5, 31)),
              ElementsAre("Beyond Next Month", "Next Month", "Three Weeks Away", "Two Weeks Away",
                          "Next Week", "Today", "Yesterday", "Fri", "Thur", "Wed", "Tue", "Mon",
                          "Last Week", "Two Weeks Ago", "Three Weeks Ago", "Earlier This Month",
                          "Last Month", "Older"));
}

TEST(DateGroups, OldRanges) {
  EXPECT_THAT(Titles(Ranges::Old, EncodeDate(2026, 7, 3)),  // Friday
              ElementsAre("Future", "Next Week", "Sun", "Tomorrow", "Today", "Yesterday",
                          "Mon - Wed", "Last Week", "Last Month", "Older"));
  EXPECT_THAT(Titles(Ranges::Old, EncodeDate(2026, 7, 6)),  // Monday
              ElementsAre("Future", "Next Week", "Wed - Sun", "Tomorrow", "Today", "Last Week",
                          "Last Month", "Older"));
}

// On every day of four years each group begins before the one that follows in time.
TEST(DateGroups, GroupsNeverOverlap) {
  for (const Ranges ranges : {Ranges::Old, Ranges::New}) {
    for (int day = DayNumber(EncodeDate(2024, 1, 1)); day < DayNumber(EncodeDate(2028, 1, 1));
         ++day) {
      const TZRDateGroup groups(ranges, day + 0.7);
      EXPECT_TRUE(
          std::ranges::is_sorted(groups.Items(), std::greater(), &TZRDateGroupItem::StartDate))
          << ZRDateToStr(day);
      EXPECT_EQ(groups.QueryGroupTitle(day + 0.1), "Today");
    }
  }
}

TEST(DateGroups, Titles) {
  const TZRDateGroup groups(Ranges::New, EncodeDate(2026, 7, 1) + 0.5);
  EXPECT_EQ(groups.QueryGroupTitle(EncodeDate(2026, 7, 2) + 0.9), "Tomorrow");
  EXPECT_EQ(groups.QueryGroupTitle(EncodeDate(2026, 6, 1)), "Last Month");
  EXPECT_EQ(groups.QueryGroupTitle(EncodeDate(2026, 5, 31) + 0.9),
            ZRDateToStr(EncodeDate(2026, 5, 31)) + " Older");
  EXPECT_EQ(groups.QueryGroupTitle(kNoDate), groups.QueryGroupTitle(EncodeDate(2026, 5, 31)));
}

}  // namespace
}  // namespace station
