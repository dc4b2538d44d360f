#include "data/dicomtypes/age_span.h"

#include <algorithm>

#include "foundation/text.h"

namespace station {

std::string FormatAgeSpan(TDateTime start, TDateTime end, const AgePhrases& phrases) {
  constexpr double kYear = 365.25;
  constexpr double kMonth = kYear / 12;
  if (end < start) return {};
  // By the calendar, or people would get older a day before or after some of their birthdays.
  const int years = YearsBetweenDates(start, end);
  const double rest = std::max(end - start - years * kYear, 0.0);
  const int months = std::min(static_cast<int>(rest / kMonth), 11);
  const int days = static_cast<int>(rest - months * kMonth);

  const AgePhrases defaults;
  std::string text;
  const auto add = [&](int count, std::string AgePhrases::*many, std::string AgePhrases::*one) {
    if (count < 1) return;
    const auto phrase = count == 1 ? one : many;
    const std::string& wording = (phrases.*phrase).empty() ? defaults.*phrase : phrases.*phrase;
    text += FastStringReplace(wording, "%d", std::to_string(count));
  };
  add(years, &AgePhrases::Years, &AgePhrases::OneYear);
  if (years < 2) add(months, &AgePhrases::Months, &AgePhrases::OneMonth);
  if (years > 0) return text;
  add(days / 7, &AgePhrases::Weeks, &AgePhrases::OneWeek);
  if (months > 0) return text;
  add(days % 7, &AgePhrases::Days, &AgePhrases::OneDay);
  if (!text.empty()) return text;
  return phrases.ZeroDays.empty() ? defaults.ZeroDays : phrases.ZeroDays;
}

}  // namespace station
