#include "services/worklist/date_periods.h"

#include <unicode/calendar.h>

#include <memory>

#include "foundation/dates.h"
#include "foundation/format_settings.h"

namespace station {
namespace {

// The first of a month, counted from January of the year on, across its ends.
TDateTime FirstOfMonth(int year, int month) {
  const int months = year * 12 + month - 1;
  return EncodeDate(months / 12, months % 12 + 1, 1);
}

}  // namespace

std::vector<DatePeriod> DatePeriods(TDateTime today, int first_day_of_week) {
  const TDateTime day = DayNumber(today);
  const TDateTime week = day - (DayOfTheWeek(day) - first_day_of_week + 7) % 7;
  const CalendarTime now = DecodeDateTime(day);
  const auto month = [&](int offset) { return FirstOfMonth(now.year, now.month + offset); };
  const auto year = [&](int offset) { return FirstOfMonth(now.year + offset, 1); };
  return {
      {"PAST", std::nullopt, day},
      {"YESTERDAY", day - 1, day},
      {"TODAY", day, day + 1},
      {"TOMORROW", day + 1, day + 2},
      {"FUTURE", day + 1, std::nullopt},
      {"LAST 7 DAYS", day - 6, day + 1},
      {"LAST 14 DAYS", day - 13, day + 1},
      {"LAST 30 DAYS", day - 29, day + 1},
      {"LAST WEEK", week - 7, week},
      {"LAST TWO WEEKS", week - 14, week},
      {"LAST MONTH", month(-1), month(0)},
      {"LAST YEAR", year(-1), year(0)},
      {"THIS WEEK", week, week + 7},
      {"THIS MONTH", month(0), month(1)},
      {"THIS YEAR", year(0), year(1)},
      {"NEXT 7 DAYS", day, day + 7},
      {"NEXT 14 DAYS", day, day + 14},
      {"NEXT 30 DAYS", day, day + 30},
      {"NEXT WEEK", week + 7, week + 14},
      {"NEXT TWO WEEKS", week + 7, week + 21},
      {"NEXT MONTH", month(1), month(2)},
      {"NEXT YEAR", year(1), year(2)},
  };
}

int FirstDayOfWeek() {
  static const int first = [] {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<icu::Calendar> calendar(
        icu::Calendar::createInstance(icu::Locale(UserLocaleName().c_str()), status));
    const UCalendarDaysOfWeek day =
        U_SUCCESS(status) ? calendar->getFirstDayOfWeek(status) : UCAL_SUNDAY;
    return day == UCAL_SUNDAY ? 7 : day - UCAL_SUNDAY;
  }();
  return first;
}

}  // namespace station
