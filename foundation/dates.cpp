#include "foundation/dates.h"

#include <cmath>
#include <cstdint>
#include <ctime>

namespace station {
namespace {

using std::chrono::days;
using std::chrono::milliseconds;
using std::chrono::months;
using std::chrono::sys_days;
using std::chrono::sys_time;
using std::chrono::year;
using std::chrono::year_month_day;

constexpr std::int64_t kMillisecondsPerDay = 86'400'000;
constexpr sys_days kDayZero{year{1899} / 12 / 30};
constexpr int kFirstDay = (sys_days{year{1} / 1 / 1} - kDayZero).count();
constexpr int kLastDay = (sys_days{year{9999} / 12 / 31} - kDayZero).count();

struct DayAndTime {
  int day = 0;
  std::int64_t milliseconds = 0;
};

// Values come from messages and rows: those outside the calendar end at its first or last moment.
DayAndTime Split(TDateTime value) {
  if (!(value >= kFirstDay)) return {kFirstDay, 0};
  if (value >= kLastDay + 1) return {kLastDay, kMillisecondsPerDay - 1};
  const std::int64_t all = std::llround(value * kMillisecondsPerDay);
  return {static_cast<int>(all / kMillisecondsPerDay), std::abs(all % kMillisecondsPerDay)};
}

TDateTime Join(DayAndTime parts) {
  const double time = static_cast<double>(parts.milliseconds) / kMillisecondsPerDay;
  return parts.day < 0 ? parts.day - time : parts.day + time;
}

TDateTime Join(sys_time<milliseconds> time) {
  const sys_days date = std::chrono::floor<days>(time);
  return Join({static_cast<int>((date - kDayZero).count()), (time - date).count()});
}

year_month_day DateOf(TDateTime value) {
  return kDayZero + days{DayNumber(value)};
}

std::string PartsText(const CalendarTime& parts) {
  return std::to_string(parts.year) + "-" + std::to_string(parts.month) + "-" +
         std::to_string(parts.day) + " " + std::to_string(parts.hour) + ":" +
         std::to_string(parts.minute) + ":" + std::to_string(parts.second) + "." +
         std::to_string(parts.millisecond);
}

TDateTime Encode(const CalendarTime& parts) {
  if (const auto value = TryEncodeDateTime(parts)) return *value;
  throw EConvertError("No valid date and time: " + PartsText(parts));
}

}  // namespace

CalendarTime DecodeDateTime(TDateTime value) {
  const DayAndTime parts = Split(value);
  const year_month_day date = kDayZero + days{parts.day};
  const auto time = static_cast<int>(parts.milliseconds);
  return {.year = static_cast<int>(date.year()),
          .month = static_cast<int>(static_cast<unsigned>(date.month())),
          .day = static_cast<int>(static_cast<unsigned>(date.day())),
          .hour = time / 3'600'000,
          .minute = time / 60'000 % 60,
          .second = time / 1000 % 60,
          .millisecond = time % 1000};
}

std::optional<TDateTime> TryEncodeDateTime(const CalendarTime& parts) {
  const auto within = [](int value, int first, int last) {
    return value >= first && value <= last;
  };
  if (!within(parts.year, 1, 9999) || !within(parts.month, 1, 12) || !within(parts.day, 1, 31) ||
      !within(parts.hour, 0, 23) || !within(parts.minute, 0, 59) || !within(parts.second, 0, 59) ||
      !within(parts.millisecond, 0, 999)) {
    return std::nullopt;
  }
  const year_month_day date = year{parts.year} / parts.month / parts.day;
  if (!date.ok()) return std::nullopt;
  const int seconds = (parts.hour * 60 + parts.minute) * 60 + parts.second;
  return Join(
      {static_cast<int>((sys_days{date} - kDayZero).count()), seconds * 1000 + parts.millisecond});
}

TDateTime EncodeDate(int year, int month, int day) {
  return Encode({.year = year, .month = month, .day = day});
}

TDateTime EncodeTime(int hour, int minute, int second, int millisecond) {
  return Encode({.hour = hour, .minute = minute, .second = second, .millisecond = millisecond});
}

int DayNumber(TDateTime value) {
  return Split(value).day;
}

TDateTime GetTimeOfDay(TDateTime value) {
  return Join({0, Split(value).milliseconds});
}

int DayOfTheWeek(TDateTime value) {
  return static_cast<int>(std::chrono::weekday{DateOf(value)}.iso_encoding());
}

TDateTime LocalDateTime(std::chrono::system_clock::time_point time) {
  const std::time_t seconds = std::chrono::system_clock::to_time_t(time);
  std::tm local{};
  localtime_r(&seconds, &local);
  return Join(std::chrono::floor<milliseconds>(time) + std::chrono::seconds{local.tm_gmtoff});
}

TDateTime Now() {
  return LocalDateTime(std::chrono::system_clock::now());
}

TDateTime NowUTC() {
  return Join(std::chrono::floor<milliseconds>(std::chrono::system_clock::now()));
}

bool IsSameTime(TDateTime a, TDateTime b) {
  constexpr double kTwoSeconds = 2.0 / 86400;
  return std::abs(a - b) < kTwoSeconds;
}

bool IsNewer(TDateTime time, TDateTime other) {
  constexpr double kSecond = 1.0 / 86400, kHalfMillisecond = kSecond / 2000;
  return time - other > kSecond - kHalfMillisecond;
}

TDateTime IncMinutes(TDateTime value, int minutes) {
  const DayAndTime parts = Split(value);
  return Join(kDayZero + days{parts.day} + milliseconds{parts.milliseconds} +
              std::chrono::minutes{minutes});
}

TDateTime StartOfPreviousMonth(TDateTime date) {
  const year_month_day of = DateOf(date);
  return Join(sys_days{of.year() / of.month() / 1 - months{1}});
}

TDateTime EndOfNextMonth(TDateTime date) {
  const year_month_day of = DateOf(date);
  return Join(sys_days{of.year() / of.month() / 1 + months{2}} - milliseconds{1});
}

int YearsBetweenApprox(TDateTime from, TDateTime to) {
  return static_cast<int>((DayNumber(to) - DayNumber(from)) / 365.25);
}

int YearsBetweenDates(TDateTime from, TDateTime to) {
  const CalendarTime first = DecodeDateTime(from);
  const CalendarTime last = DecodeDateTime(to);
  const bool before_birthday =
      last.month < first.month || (last.month == first.month && last.day < first.day);
  return last.year - first.year - (before_birthday ? 1 : 0);
}

}  // namespace station
