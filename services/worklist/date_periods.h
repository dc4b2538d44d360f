#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "platform/vcl_types.h"

namespace station {

// Days as saved worklists name them, seen from today: "YESTERDAY", "LAST 7 DAYS", "NEXT MONTH".
struct DatePeriod {
  std::string_view name;
  std::optional<TDateTime> first;  // none: all days before the end
  std::optional<TDateTime> end;    // the day after the last; none: all days from the first on
};

// No name is the beginning of another one. `first_day_of_week` is the day on which weeks begin: 1
// is Monday, 7 Sunday.
std::vector<DatePeriod> DatePeriods(TDateTime today, int first_day_of_week);

// The first day of the week in the locale of the process.
int FirstDayOfWeek();

}  // namespace station
