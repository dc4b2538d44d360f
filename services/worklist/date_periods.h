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

// None of the names is the beginning of another. Weeks begin on the day on which they do for the
// station's users: 1 is Monday, 7 Sunday.
std::vector<DatePeriod> DatePeriods(TDateTime today, int first_day_of_week);

// As the locale of the process has it.
int FirstDayOfWeek();

}  // namespace station
