/*
 * Gives scripts their date and time functions, as a table that pairs each Pascal declaration with
 * native code. A time is a double that counts days, with the time of day as its fraction. Calendar
 * parts from a script are narrowed by Small and encoded, and times are mostly passed through
 * Checked before they are decoded or formatted. What can't be encoded or lies out of range ends in
 * a ScriptError, while the Try functions report parts that can't be encoded by returning false.
 */
#include "dicom/script/date_functions.h"

#include <algorithm>
#include <cmath>

#include "foundation/dates.h"

namespace station {
namespace {

using pascal::FromUtf8;
using pascal::Native;
using pascal::ScriptError;
using pascal::Text;
using Integer = std::int64_t;

// The day number at which Unix time is 0, used for conversion both ways.
constexpr double kFirstUnixDay = 25569;

// A plain cast could wrap a wrong number into a right one: month 4294967297 would become 1.
// Clamped, it stays far out of range.
int Small(Integer number) {
  return static_cast<int>(std::clamp<Integer>(number, INT32_MIN, INT32_MAX));
}

// The time of day keeps the defaults of CalendarTime, as the date does in Time below.
CalendarTime Date(Integer year, Integer month, Integer day) {
  return {.year = Small(year), .month = Small(month), .day = Small(day)};
}
CalendarTime Time(Integer hour, Integer minute, Integer second, Integer millisecond) {
  return {.hour = Small(hour),
          .minute = Small(minute),
          .second = Small(second),
          .millisecond = Small(millisecond)};
}

double Encoded(const CalendarTime& parts) {
  if (const std::optional<TDateTime> value = TryEncodeDateTime(parts)) return *value;
  throw ScriptError("Invalid argument to date encode");
}
// On failure the caller's variable keeps the value it had.
bool TryEncoded(const CalendarTime& parts, double& time) {
  const std::optional<TDateTime> value = TryEncodeDateTime(parts);
  if (value) time = *value;
  return value.has_value();
}

// Days that have a date.
double Checked(double time) {
  constexpr double kFirst = -693593, kLast = 2958466;
  // The upper bound itself is refused, so 2958465.9 still passes. The comparison is negated so
  // that NaN, for which both halves are false, is refused too.
  if (!(time >= kFirst && time < kLast)) throw ScriptError("Out of range");
  return time;
}

// Takes a pointer to a member, so that one body serves year, month, day, hour, minute and second.
pascal::Function Part(int CalendarTime::*part) {
  return Native([part](double time) -> Integer { return DecodeDateTime(Checked(time)).*part; });
}

// The 31st of a month that has none is its last day.
double IncMonths(double time, Integer months) {
  CalendarTime parts = DecodeDateTime(Checked(time));
  // Counts months from the start of year 0, with January as 0. One month after 31 January 2024 is
  // 2024 * 12 + 0 + 1 = 24289, which divides into year 2024 and remainder 1, February. The sum is
  // made in 64 bits, and Small limits the step, so it can't overflow.
  const Integer month = parts.year * Integer{12} + parts.month - 1 + Small(months);
  // Keeps the year from 1 to 9999. It also keeps negative counts from the division below, where
  // the remainder would be negative and give no month.
  if (month < 12 || month >= 12 * Integer{10000}) throw ScriptError("Out of range");
  parts.year = Small(month / 12);
  parts.month = Small(month % 12) + 1;
  // Tries the day itself first, then earlier ones: for February 2024, 31 and 30 fail and 29 is
  // taken. It stops at 28, which every month has. The time of day stays in the parts and so in the
  // result.
  for (; parts.day > 28; --parts.day) {
    if (const std::optional<TDateTime> value = TryEncodeDateTime(parts)) return *value;
  }
  // Days up to 28 skip the loop and are encoded here.
  return Encoded(parts);
}

}  // namespace

// The table is built at the first call and lives until the program ends, so the span stays valid.
// The parameters of each lambda have to follow its declaration in number and order, with a
// reference for each var parameter.
std::span<const pascal::Library::Line> DateFunctions() {
  static const pascal::Library::Line lines[] = {
      {"function Now: Double", Native([] { return Now(); })},
      {"function Date: Double", Native([]() -> double { return DayNumber(Now()); })},
      {"function Time: Double", Native([] { return GetTimeOfDay(Now()); })},
      {"function EncodeDate(Year, Month, Day: Word): Double",
       Native([](Integer year, Integer month, Integer day) {
         return Encoded(Date(year, month, day));
       })},
      {"function TryEncodeDate(Year, Month, Day: Word; var Date: Double): Boolean",
       Native([](Integer year, Integer month, Integer day, double& date) {
         // A date that doesn't exist, such as 30 February, gives false where EncodeDate would
         // throw.
         return TryEncoded(Date(year, month, day), date);
       })},
      {"function EncodeTime(Hour, Min, Sec, MSec: Word): Double",
       Native([](Integer hour, Integer minute, Integer second, Integer millisecond) {
         return Encoded(Time(hour, minute, second, millisecond));
       })},
      {"function TryEncodeTime(Hour, Min, Sec, MSec: Word; var Time: Double): Boolean",
       Native([](Integer hour, Integer minute, Integer second, Integer millisecond, double& time) {
         return TryEncoded(Time(hour, minute, second, millisecond), time);
       })},
      {"procedure DecodeDate(DateTime: Double; var Year, Month, Day: Word)",
       Native([](double time, Integer& year, Integer& month, Integer& day) {
         const CalendarTime parts = DecodeDateTime(Checked(time));
         year = parts.year;
         month = parts.month;
         day = parts.day;
       })},
      {"procedure DecodeTime(DateTime: Double; var Hour, Min, Sec, MSec: Word)",
       Native(
           [](double time, Integer& hour, Integer& minute, Integer& second, Integer& millisecond) {
             // The whole value is checked, so a day out of range is an error even though only the
             // time of day is asked for.
             const CalendarTime parts = DecodeDateTime(Checked(time));
             hour = parts.hour;
             minute = parts.minute;
             second = parts.second;
             millisecond = parts.millisecond;
           })},
      {"function FormatDateTime(Format: string; DateTime: Double): string",
       Native([](const Text& pattern, double time) {
         return FromUtf8(FormatDateTime(ToUtf8(pattern), Checked(time)));
       })},
      {"function DateToStr(DateTime: Double): string",
       Native([](double time) { return FromUtf8(FormatDateTime("ddddd", Checked(time))); })},
      {"function StrToDate(S: string): Double", Native([](const Text& text) -> double {
         const TDateTime date = ZRStrToDateTimeWithLocale(ToUtf8(text));
         // The parser reports failure by a special value, which has to be caught before DayNumber
         // makes a day of it.
         if (date == kNoDate) throw ScriptError("'" + ToUtf8(text) + "' is not a valid date");
         // A time of day in the text is dropped.
         return DayNumber(date);
       })},
      {"function DateTimeToUnix(DateTime: Double): Int64", Native([](double time) -> Integer {
         // Rounded, since most seconds have no exact fraction of a day and cutting off could lose
         // one. Noon on the first day, 25569.5, gives 43200. No time zone is applied, here or in
         // the way back.
         return std::llround((Checked(time) - kFirstUnixDay) * 86400);
       })},
      {"function UnixToDateTime(Seconds: Int64): Double", Native([](Integer seconds) {
         // Checked after the conversion, so that seconds that lead beyond the calendar are
         // refused. 86400 gives 25570, and -86400 gives 25568.
         return Checked(kFirstUnixDay + static_cast<double>(seconds) / 86400);
       })},
      // From Sunday, and from Monday.
      {"function DayOfWeek(DateTime: Double): Integer",
       Native([](double time) -> Integer { return DayOfTheWeek(Checked(time)) % 7 + 1; })},
      {"function DayOfTheWeek(DateTime: Double): Integer",
       Native([](double time) -> Integer { return DayOfTheWeek(Checked(time)); })},
      {"function YearOf(DateTime: Double): Integer", Part(&CalendarTime::year)},
      {"function MonthOf(DateTime: Double): Integer", Part(&CalendarTime::month)},
      {"function DayOf(DateTime: Double): Integer", Part(&CalendarTime::day)},
      {"function HourOf(DateTime: Double): Integer", Part(&CalendarTime::hour)},
      {"function MinuteOf(DateTime: Double): Integer", Part(&CalendarTime::minute)},
      {"function SecondOf(DateTime: Double): Integer", Part(&CalendarTime::second)},
      {"function IncDay(DateTime: Double; Days: Integer): Double",
       Native([](double time, Integer days) { return time + static_cast<double>(days); })},
      {"function IncMonth(DateTime: Double; Months: Integer): Double", Native(IncMonths)},
      {"function IncYear(DateTime: Double; Years: Integer): Double",
       Native([](double time, Integer years) { return IncMonths(time, years * 12); })},
      {"function DaysBetween(A, B: Double): Integer", Native([](double a, double b) -> Integer {
         // Counts full days in either order: times that lie 1.9 days apart give 1. The floor does
         // the cutting, and the rounding only makes a whole number of it.
         return std::llround(std::floor(std::abs(Checked(a) - Checked(b))));
       })},
      {"function YearsBetween(A, B: Double): Integer", Native([](double a, double b) -> Integer {
         // Put in order first, so the earlier time comes first however the script passes them.
         return YearsBetweenDates(Checked(std::min(a, b)), Checked(std::max(a, b)));
       })},
  };
  return lines;
}

}  // namespace station
