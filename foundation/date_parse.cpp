#include <algorithm>
#include <charconv>
#include <vector>

#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/unicode.h"

namespace station {
namespace {

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// Reads dates as people write them: blanks and punctuation only separate, months are numbers or
// names, and the year may stand in front whatever the locale's order.
class Parser {
 public:
  Parser(std::string_view text, const FormatSettings& settings)
      : text_(ZRUpperCase(text)), settings_(settings) {}

  std::optional<TDateTime> Parse() {
    while (position_ < text_.size()) {
      if (IsDigit(text_[position_]) ? !TakeNumber() : !TakeName() && !TakeSeparator()) {
        return std::nullopt;
      }
    }
    if (date_.empty() && time_.empty()) return std::nullopt;
    return ResolveDate() && ResolveTime() ? TryEncodeDateTime(parts_) : std::nullopt;
  }

 private:
  struct Number {
    int value = 0;
    std::size_t digits = 0;  // 0 for a month's name
  };

  bool At(std::size_t position, char c) const {
    return position < text_.size() && text_[position] == c;
  }

  bool TakeNumber() {
    const char* begin = text_.data() + position_;
    Number number;
    const auto [end, error] = std::from_chars(begin, text_.data() + text_.size(), number.value);
    if (error != std::errc()) return false;
    number.digits = end - begin;
    const bool after_colon = position_ > 0 && At(position_ - 1, ':');
    const bool fraction = time_.size() == 3 && position_ > 0 && At(position_ - 1, '.');
    position_ += number.digits;
    // Some locales separate hours and minutes by points too: then the time is what follows a date.
    const bool of_time = date_.size() == 3 || after_colon || fraction || At(position_, ':');
    (of_time ? time_ : date_).push_back(number);
    return true;
  }

  // The longest name that stands here counts: "martes" begins like "mar".
  bool TakeName() {
    const std::string_view rest = std::string_view(text_).substr(position_);
    std::size_t length = 0;
    const auto is_longer = [&](std::string_view name) {
      const std::string upper = ZRUpperCase(name);
      if (upper.size() <= length || !rest.starts_with(upper)) return false;
      length = upper.size();
      return true;
    };
    int month = 0;
    for (const auto* names : {&settings_.LongMonthNames, &settings_.ShortMonthNames}) {
      for (int i = 1; i <= 12 && !named_month_; ++i) {
        if (is_longer((*names)[i - 1])) month = i;
      }
    }
    const bool is_afternoon = is_longer(settings_.TimePMString);
    const bool is_morning = is_longer(settings_.TimeAMString);
    const bool is_day = std::ranges::count_if(settings_.LongDayNames, is_longer) +
                            std::ranges::count_if(settings_.ShortDayNames, is_longer) >
                        0;
    position_ += length;
    if (is_day) return true;
    if (is_morning || is_afternoon) {
      afternoon_ = !is_morning;
      return half_day_ = true;
    }
    if (month == 0) {
      const bool has_time = date_.size() == 3 && time_.empty() && At(position_, 'T');
      position_ += has_time ? 1 : 0;
      return has_time;
    }
    named_month_ = date_.size();
    date_.push_back({.value = month});
    return true;
  }

  // Also the words that the locale's own formats put between the numbers.
  bool TakeSeparator() {
    const std::size_t begin = position_;
    NextCharacter(text_, position_);
    const std::string_view taken = std::string_view(text_).substr(begin, position_ - begin);
    return !(ContainsLetter(taken) || ContainsDigit(taken)) ||
           formats_.find(taken) != std::string::npos;
  }

  // Which of day, month and year stands where: "dmy".
  std::string Order() const {
    std::string order;
    for (const char letter : ZRLowerCase(settings_.ShortDateFormat)) {
      const bool part = letter == 'd' || letter == 'm' || letter == 'y';
      if (part && order.find(letter) == std::string::npos) order += letter;
    }
    if (date_[0].digits > 2) {
      order = "ymd";
    } else if (date_[2].digits > 2 && order.front() == 'y') {
      order = "dmy";
    }
    if (named_month_) {
      std::erase(order, 'm');
      order.insert(*named_month_, 1, 'm');
    }
    return order;
  }

  bool ResolveDate() {
    if (date_.empty()) return true;
    if (date_.size() != 3) return false;
    const std::string order = Order();
    for (int i = 0; i < 3; ++i) {
      const auto [value, digits] = date_[i];
      if (order[i] == 'd') {
        parts_.day = value;
      } else if (order[i] == 'm') {
        parts_.month = value;
      } else {
        parts_.year = digits > 2 ? value : value < 30 ? 2000 + value : 1900 + value;
      }
    }
    return true;
  }

  bool ResolveTime() {
    if (time_.size() > 4 || (time_.size() == 1 && !half_day_)) return false;
    time_.resize(4);
    parts_.hour = time_[0].value;
    parts_.minute = time_[1].value;
    parts_.second = time_[2].value;
    parts_.millisecond = time_[3].value;
    std::size_t digits = time_[3].digits;
    for (; digits > 0 && digits < 3; ++digits) parts_.millisecond *= 10;
    for (; digits > 3; --digits) parts_.millisecond /= 10;
    if (!half_day_) return true;
    if (parts_.hour < 1 || parts_.hour > 12) return false;
    parts_.hour = parts_.hour % 12 + (afternoon_ ? 12 : 0);
    return true;
  }

  std::string text_;
  const FormatSettings& settings_;
  std::string formats_ =
      ZRUpperCase(settings_.ShortDateFormat + settings_.LongDateFormat + settings_.LongTimeFormat);
  std::size_t position_ = 0;
  std::vector<Number> date_;
  std::vector<Number> time_;
  std::optional<std::size_t> named_month_;
  bool half_day_ = false;
  bool afternoon_ = false;
  CalendarTime parts_;
};

}  // namespace

std::optional<TDateTime> ZRTryStrToDateTimeWithLocale(std::string_view text,
                                                      const std::string& locale) {
  return Parser(text, FormatSettings::ForLocale(locale)).Parse();
}

TDateTime ZRStrToDateTimeWithLocale(std::string_view text) {
  return Parser(text, UserFormatSettings()).Parse().value_or(kNoDate);
}

}  // namespace station
