#include <fmt/format.h>

#include "foundation/dates.h"

namespace station {
namespace {

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// Takes a number of fixed length and the separator before it, if there is one.
bool Take(std::string_view& text, char separator, std::size_t length, int& number) {
  const std::size_t start = separator ? 1 : 0;
  if (text.size() < start + length || (separator && text.front() != separator)) return false;
  number = 0;
  for (const char digit : text.substr(start, length)) {
    if (!IsDigit(digit)) return false;
    number = number * 10 + (digit - '0');
  }
  text.remove_prefix(start + length);
  return true;
}

// Takes a fraction of a second, of which there may be any number of digits.
void TakeFraction(std::string_view& text, int& milliseconds) {
  if (!text.starts_with('.')) return;
  text.remove_prefix(1);
  for (int weight = 100; !text.empty() && IsDigit(text.front()); weight /= 10) {
    milliseconds += (text.front() - '0') * weight;
    text.remove_prefix(1);
  }
}

bool IsTimeZone(std::string_view text) {
  int hours = 0;
  int minutes = 0;
  return text == "Z" ||
         ((text.starts_with('+') || text.starts_with('-')) && Take(text, text.front(), 2, hours) &&
          Take(text, ':', 2, minutes) && text.empty());
}

}  // namespace

std::string DateTimeToISO8601(TDateTime value) {
  const CalendarTime date = DecodeDateTime(value);
  return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}.{:03}", date.year, date.month, date.day,
                     date.hour, date.minute, date.second, date.millisecond);
}

std::optional<TDateTime> TryISO8601ToDateTime(std::string_view text) {
  CalendarTime date;
  if (!Take(text, 0, 4, date.year) || !Take(text, '-', 2, date.month) ||
      !Take(text, '-', 2, date.day)) {
    return std::nullopt;
  }
  if (text.starts_with('T')) {
    if (!Take(text, 'T', 2, date.hour) || !Take(text, ':', 2, date.minute) ||
        !Take(text, ':', 2, date.second)) {
      return std::nullopt;
    }
    TakeFraction(text, date.millisecond);
  }
  if (!text.empty() && !IsTimeZone(text)) return std::nullopt;
  return TryEncodeDateTime(date);
}

}  // namespace station
