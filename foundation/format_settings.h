#pragma once

#include <array>
#include <string>

#include "platform/exported.h"

namespace station {

// How a reader expects dates, times and numbers to be written. The patterns are those of
// FormatDateTime.
struct VEXDRA_EXPORTED FormatSettings {
  std::string DecimalSeparator = ".";
  std::string ThousandSeparator = ",";
  std::string DateSeparator = "/";
  std::string TimeSeparator = ":";
  std::string ShortDateFormat = "m/d/yyyy";
  std::string LongDateFormat = "dddd, mmmm d, yyyy";
  std::string ShortTimeFormat = "h:nn AMPM";
  std::string LongTimeFormat = "h:nn:ss AMPM";
  std::string TimeAMString = "AM";
  std::string TimePMString = "PM";
  std::array<std::string, 7> ShortDayNames = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};
  std::array<std::string, 7> LongDayNames = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                             "Friday", "Saturday", "Sunday"};
  std::array<std::string, 12> ShortMonthNames = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                                 "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  std::array<std::string, 12> LongMonthNames = {"January",   "February", "March",    "April",
                                                "May",       "June",     "July",     "August",
                                                "September", "October",  "November", "December"};

  // Settings of a locale such as "de_DE". Years always have four digits.
  static FormatSettings ForLocale(const std::string& name);
};

// For texts that other stations and programs read: English, with "." for the decimal point and
// dates as yyyy/MM/dd.
VEXDRA_EXPORTED const FormatSettings& FixedFormatSettings();

// For texts that the user reads, after the locale of the process.
VEXDRA_EXPORTED const FormatSettings& UserFormatSettings();

// That locale, as ICU names it. It is never the POSIX one, which sorts by character code.
const std::string& UserLocaleName();

}  // namespace station
