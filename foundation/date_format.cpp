#include <algorithm>
#include <vector>

#include "foundation/dates.h"

namespace station {
namespace {

constexpr char kLiteral = 0;
constexpr char kHalfDay = 'a';

// A piece of a pattern: a run of one letter, a marker for the half of the day or literal text.
struct Field {
  char letter;  // lower case, or kLiteral
  std::string_view text;
};

char Lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

std::size_t HalfDayMarkerLength(std::string_view pattern) {
  for (const std::string_view marker : {"am/pm", "ampm", "a/p"}) {
    if (std::ranges::equal(pattern.substr(0, marker.size()), marker, {}, Lower)) {
      return marker.size();
    }
  }
  return 0;
}

class Pattern {
 public:
  Pattern(std::string_view pattern, bool midnight, const FormatSettings& settings)
      : midnight_(midnight), settings_(settings) {
    Split(pattern, true);
  }

  const std::vector<Field>& Fields() const { return fields_; }

 private:
  // The patterns of the settings can't refer to each other.
  void Split(std::string_view pattern, bool may_refer) {
    char last_letter = 0;
    for (std::size_t i = 0; i < pattern.size();) {
      char letter = Lower(pattern[i]);
      if (letter == '\'' || letter == '"') {
        const std::size_t end = std::min(pattern.find(pattern[i], i + 1), pattern.size());
        fields_.push_back({kLiteral, pattern.substr(i + 1, end - i - 1)});
        i = end + 1;
        continue;
      }
      if (const std::size_t length = HalfDayMarkerLength(pattern.substr(i))) {
        fields_.push_back({kHalfDay, pattern.substr(i, length)});
        i += length;
        continue;
      }
      std::size_t end = i + 1;
      while (end < pattern.size() && Lower(pattern[end]) == letter) ++end;
      const std::string_view run = pattern.substr(i, end - i);
      i = end;
      if (letter == 'm' && last_letter == 'h') letter = 'n';
      if (letter >= 'a' && letter <= 'z') last_letter = letter;
      if (!(may_refer && AddReference(letter, run.size()))) AddRun(letter, run);
    }
  }

  bool AddReference(char letter, std::size_t count) {
    if (letter == 'c') {
      Split(settings_.ShortDateFormat, false);
      if (midnight_) return true;
      fields_.push_back({kLiteral, " "});
      Split(settings_.LongTimeFormat, false);
    } else if (letter == 't') {
      Split(count == 1 ? settings_.ShortTimeFormat : settings_.LongTimeFormat, false);
    } else if (letter == 'd' && count > 4) {
      Split(count == 5 ? settings_.ShortDateFormat : settings_.LongDateFormat, false);
    } else {
      return false;
    }
    return true;
  }

  void AddRun(char letter, std::string_view run) {
    const std::string& separator =
        letter == '/' ? settings_.DateSeparator : settings_.TimeSeparator;
    if (letter == '/' || letter == ':') {
      fields_.insert(fields_.end(), run.size(), {kLiteral, separator});
    } else {
      const bool field = std::string_view("dmyhnsz").find(letter) != std::string_view::npos;
      fields_.push_back({field ? letter : kLiteral, run});
    }
  }

  bool midnight_;
  const FormatSettings& settings_;
  std::vector<Field> fields_;
};

void AppendNumber(std::string& text, int value, std::size_t digits) {
  const std::string number = std::to_string(value);
  if (number.size() < digits) text.append(digits - number.size(), '0');
  text += number;
}

// A number of one or two digits, a short name or a long one.
template <typename Names>
void AppendNumberOrName(std::string& text, int value, std::size_t count, const Names& short_names,
                        const Names& long_names, int name) {
  if (count < 3) {
    AppendNumber(text, value, count);
  } else {
    text += (count == 3 ? short_names : long_names)[name - 1];
  }
}

// "am/pm" and "a/p" are written as they stand in the pattern, "ampm" as the settings say.
std::string_view HalfDay(std::string_view marker, bool afternoon, const FormatSettings& settings) {
  const std::size_t slash = marker.find('/');
  if (slash == std::string_view::npos) {
    return afternoon ? settings.TimePMString : settings.TimeAMString;
  }
  return afternoon ? marker.substr(slash + 1) : marker.substr(0, slash);
}

}  // namespace

std::string FormatDateTime(std::string_view pattern, TDateTime value,
                           const FormatSettings& settings) {
  const CalendarTime parts = DecodeDateTime(value);
  const Pattern fields(pattern, GetTimeOfDay(value) == 0, settings);
  const bool half_days = std::ranges::count(fields.Fields(), kHalfDay, &Field::letter) > 0;
  std::string result;
  for (const auto& [letter, text] : fields.Fields()) {
    const std::size_t count = text.size();
    switch (letter) {
      case 'd':
        AppendNumberOrName(result, parts.day, count, settings.ShortDayNames, settings.LongDayNames,
                           DayOfTheWeek(value));
        break;
      case 'm':
        AppendNumberOrName(result, parts.month, count, settings.ShortMonthNames,
                           settings.LongMonthNames, parts.month);
        break;
      case 'y':
        AppendNumber(result, count > 2 ? parts.year : parts.year % 100, count > 2 ? 4 : 2);
        break;
      case 'h':
        AppendNumber(result, half_days ? (parts.hour + 11) % 12 + 1 : parts.hour, count);
        break;
      case 'n':
        AppendNumber(result, parts.minute, count);
        break;
      case 's':
        AppendNumber(result, parts.second, count);
        break;
      case 'z':
        AppendNumber(result, parts.millisecond, count);
        break;
      case kHalfDay:
        result += HalfDay(text, parts.hour >= 12, settings);
        break;
      default:
        result += text;
    }
  }
  return result;
}

std::string ZRDateTimeToFormatStr(std::string_view pattern, TDateTime value) {
  const bool is_date = value > kNoDate && value < 1'000'000 && value != 0;
  return is_date ? FormatDateTime(pattern, value) : std::string();
}

std::string ZRDateTimeToStr(TDateTime value) {
  return ZRDateTimeToFormatStr("c", value);
}

std::string ZRDateToStr(TDateTime value) {
  return ZRDateTimeToFormatStr("ddddd", value);
}

std::string ZRDateTimeToShortStr(TDateTime value) {
  return ZRDateTimeToFormatStr("ddddd t", value);
}

std::string GetCurrentHTTPDate() {
  return FormatDateTime("ddd, dd mmm yyyy hh:nn:ss \"GMT\"", NowUTC(), FixedFormatSettings());
}

std::string DateTimeToStrWithLocale(const std::string& locale, TDateTime value) {
  return FormatDateTime("c", value, FormatSettings::ForLocale(locale));
}

}  // namespace station
