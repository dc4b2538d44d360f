#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/convert_error.h"
#include "foundation/format_settings.h"
#include "platform/exported.h"
#include "platform/vcl_types.h"

namespace station {

// Stands for a missing date in rows, records and messages.
inline constexpr TDateTime kNoDate = -36523;

struct CalendarTime {
  int year = 1899;
  int month = 12;
  int day = 30;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int millisecond = 0;

  bool operator==(const CalendarTime&) const = default;
};

// To the nearest millisecond.
VEXDRA_EXPORTED CalendarTime DecodeDateTime(TDateTime value);
// Nothing when the parts form no moment between the years 1 and 9999.
VEXDRA_EXPORTED std::optional<TDateTime> TryEncodeDateTime(const CalendarTime& parts);
// The same for parts that are known to be right; throws EConvertError.
VEXDRA_EXPORTED TDateTime EncodeDate(int year, int month, int day);
VEXDRA_EXPORTED TDateTime EncodeTime(int hour, int minute, int second, int millisecond = 0);

int DayNumber(TDateTime value);                           // whole days
VEXDRA_EXPORTED TDateTime GetTimeOfDay(TDateTime value);  // the time alone
VEXDRA_EXPORTED int DayOfTheWeek(TDateTime value);        // 1 is Monday, 7 Sunday

// Wall clock of the station's time zone, and of UTC.
VEXDRA_EXPORTED TDateTime Now();
VEXDRA_EXPORTED TDateTime NowUTC();
TDateTime LocalDateTime(std::chrono::system_clock::time_point time);

// Whether a time that comes back is still the one that was sent. Front ends may keep whole seconds.
bool IsSameTime(TDateTime a, TDateTime b);

// Whether it is later by a second at least. Times that are exactly one apart may differ by a
// little less, as they were computed.
bool IsNewer(TDateTime time, TDateTime other);

// Also across day 0, where adding fractions would count the time backward.
VEXDRA_EXPORTED TDateTime IncMinutes(TDateTime value, int minutes);
TDateTime StartOfPreviousMonth(TDateTime date);
TDateTime EndOfNextMonth(TDateTime date);  // 23:59:59.999 of its last day

// Difference in days by 365.25; whole calendar years, as an age is counted.
int YearsBetweenApprox(TDateTime from, TDateTime to);
VEXDRA_EXPORTED int YearsBetweenDates(TDateTime from, TDateTime to);

// Patterns as stored settings hold them, such as "yyyy-mm-dd hh:nn:ss.zzz":
//   d dd ddd dddd     day, day name           h hh     hour; of 12 beside am/pm, a/p or ampm
//   m mm mmm mmmm     month, month name       n nn     minute; so does m behind an hour
//   yy yyyy           year                    s ss     second
//   ddddd dddddd      short and long date     z zzz    millisecond
//   t tt c            short and long time; short date and, unless it is midnight, long time
//   / :               separators of the settings
// Text in single or double quotes and all other characters stand for themselves.
VEXDRA_EXPORTED std::string FormatDateTime(std::string_view pattern, TDateTime value,
                                           const FormatSettings& settings = UserFormatSettings());

// Texts for the user: date and, unless it is midnight, time; date; any pattern; date and time
// without seconds. Empty for what is no date: 0, all up to kNoDate and from 1000000 on.
VEXDRA_EXPORTED std::string ZRDateTimeToStr(TDateTime value);
VEXDRA_EXPORTED std::string ZRDateToStr(TDateTime value);
VEXDRA_EXPORTED std::string ZRDateTimeToFormatStr(std::string_view pattern, TDateTime value);
VEXDRA_EXPORTED std::string ZRDateTimeToShortStr(TDateTime value);

// "2026-12-21T12:00:00.000". Reading also takes a date alone; it leaves out a time zone, so that a
// date of birth stays the day that was written.
VEXDRA_EXPORTED std::string DateTimeToISO8601(TDateTime value);
VEXDRA_EXPORTED std::optional<TDateTime> TryISO8601ToDateTime(std::string_view text);

// "Mon, 21 Dec 2026 12:00:00 GMT"
std::string GetCurrentHTTPDate();

// Texts in a given locale, such as "de_DE".
VEXDRA_EXPORTED std::string DateTimeToStrWithLocale(const std::string& locale, TDateTime value);
VEXDRA_EXPORTED std::optional<TDateTime> ZRTryStrToDateTimeWithLocale(std::string_view text,
                                                                      const std::string& locale);

// Reads a date, a time or both as the user writes them, or as yyyy-mm-dd; kNoDate when the text
// holds neither.
VEXDRA_EXPORTED TDateTime ZRStrToDateTimeWithLocale(std::string_view text);

}  // namespace station
