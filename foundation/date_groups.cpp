#include "foundation/date_groups.h"

#include <algorithm>
#include <limits>

namespace station {
namespace {

const std::string& ShortDayName(int weekday) {
  static const std::string names[] = {"Mon", "Tue", "Wed", "Thur", "Fri", "Sat", "Sun"};
  return names[weekday - 1];
}

}  // namespace

TZRDateGroup::TZRDateGroup(Ranges ranges, TDateTime now)
    : now_(now),
      today_(DayNumber(now)),
      weekday_(DayOfTheWeek(now)),
      monday_(today_ - weekday_ + 1),
      previous_month_(DayNumber(StartOfPreviousMonth(now))) {
  if (ranges == Ranges::New) {
    AddNewRanges();
  } else {
    AddOldRanges();
  }
  Add("Last Month", previous_month_);
  Add("Older", std::numeric_limits<int>::min());
}

void TZRDateGroup::Add(std::string title, int start_date) {
  items_.push_back({std::move(title), start_date});
}

void TZRDateGroup::AddNewRanges() {
  const CalendarTime date = DecodeDateTime(now_);
  const int this_month = today_ - date.day + 1;
  const int month_after_next = DayNumber(EndOfNextMonth(now_)) + 1;
  const int next_month = DayNumber(StartOfPreviousMonth(month_after_next));
  const int next_monday = monday_ + 7;

  Add("Beyond Next Month", month_after_next);
  if (next_month >= next_monday + 21) {
    Add("Next Month", next_month);
    Add("Later This Month", next_monday + 21);
  } else {
    Add("Next Month", next_monday + 21);
  }
  Add("Three Weeks Away", next_monday + 14);
  Add("Two Weeks Away", next_monday + 7);
  Add("Next Week", next_monday);
  for (int day = 7; day >= weekday_ + 2; --day) Add(ShortDayName(day), monday_ + day - 1);
  if (weekday_ < 7) Add("Tomorrow", today_ + 1);
  Add("Today", today_);
  if (weekday_ > 1) Add("Yesterday", today_ - 1);
  for (int day = weekday_ - 2; day >= 1; --day) Add(ShortDayName(day), monday_ + day - 1);
  Add("Last Week", monday_ - 7);
  Add("Two Weeks Ago", monday_ - 14);
  Add("Three Weeks Ago", monday_ - 21);
  if (monday_ - 21 > this_month) Add("Earlier This Month", this_month);
}

void TZRDateGroup::AddOldRanges() {
  Add("Future", monday_ + 14);
  Add("Next Week", monday_ + 7);
  if (weekday_ == 5) Add(ShortDayName(7), today_ + 2);
  if (weekday_ < 5) Add(ShortDayName(weekday_ + 2) + " - " + ShortDayName(7), today_ + 2);
  if (weekday_ < 7) Add("Tomorrow", today_ + 1);
  Add("Today", today_);
  if (weekday_ > 1) Add("Yesterday", today_ - 1);
  if (weekday_ == 3) Add(ShortDayName(1), monday_);
  if (weekday_ > 3) Add(ShortDayName(1) + " - " + ShortDayName(weekday_ - 2), monday_);
  Add("Last Week", monday_ - 7);
}

std::size_t TZRDateGroup::QueryGroupIndex(TDateTime date) const {
  const auto group = std::ranges::find_if(
      items_, [day = DayNumber(date)](const auto& item) { return item.StartDate <= day; });
  return group - items_.begin();
}

std::string TZRDateGroup::QueryGroupTitle(TDateTime date) const {
  const std::size_t index = QueryGroupIndex(date);
  const std::string& title = items_[index].Title;
  return index + 1 < items_.size() ? title : ZRDateToStr(previous_month_ - 1) + " " + title;
}

}  // namespace station
