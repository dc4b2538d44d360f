#pragma once

#include <string>

#include "foundation/dates.h"

namespace station {

// "%d" stands for the number. An empty phrase takes its default.
struct AgePhrases {
  std::string Years = "%d years ";
  std::string OneYear = "1 year ";
  std::string Months = "%d months ";
  std::string OneMonth = "1 month ";
  std::string Weeks = "%d weeks ";
  std::string OneWeek = "1 week ";
  std::string Days = "%d days ";
  std::string OneDay = "1 day ";
  std::string ZeroDays = "0 days ";
};
// Years, and below two of them also months; else months and weeks, or weeks and days. Empty when
// the end lies before the start.
std::string FormatAgeSpan(TDateTime start, TDateTime end, const AgePhrases& phrases = {});

}  // namespace station
