#include "foundation/format_settings.h"

#include <unicode/dcfmtsym.h>
#include <unicode/dtfmtsym.h>
#include <unicode/locid.h>
#include <unicode/smpdtfmt.h>

#include <algorithm>
#include <cctype>
#include <clocale>
#include <cstdlib>
#include <memory>
#include <string_view>

namespace station {
namespace {

std::string ToText(const icu::UnicodeString& text) {
  // Formats of some locales hold blanks that don't break, and Arabic ones marks that put a date
  // into another order within a line of English. Nobody types either.
  icu::UnicodeString plain(text);
  for (const char16_t blank : {u'\u00A0', u'\u202F'}) {
    plain.findAndReplace(icu::UnicodeString(blank), icu::UnicodeString(u' '));
  }
  for (const char16_t mark : {u'\u200E', u'\u200F', u'\u061C'}) {
    plain.findAndReplace(icu::UnicodeString(mark), icu::UnicodeString());
  }
  std::string result;
  return plain.toUTF8String(result);
}

// ICU's "dd.MM.yy" or "h:mm a" as a pattern of FormatDateTime.
std::string ToPattern(std::string_view icu_pattern) {
  std::string result;
  bool quoted = false;
  for (std::size_t i = 0; i < icu_pattern.size();) {
    const char letter = icu_pattern[i];
    const std::size_t end = std::min(icu_pattern.find_first_not_of(letter, i), icu_pattern.size());
    const std::size_t count = end - i;
    i = end;
    if (letter == '\'') {
      if (count % 2 == 1) quoted = !quoted;
      result.append(count, letter);
    } else if (quoted || !std::isalpha(static_cast<unsigned char>(letter))) {
      result.append(count, letter);
    } else if (letter == 'y' || letter == 'u') {
      result += "yyyy";
    } else if (letter == 'M' || letter == 'L') {
      result.append(std::min<std::size_t>(count, 4), 'm');
    } else if (letter == 'E' || letter == 'c') {
      result += count > 3 ? "dddd" : "ddd";
    } else if (letter == 'd') {
      result.append(count, 'd');
    } else if (std::string_view("HhKk").find(letter) != std::string_view::npos) {
      result.append(count, 'h');
    } else if (letter == 'm') {
      result.append(count, 'n');
    } else if (letter == 's') {
      result.append(count, 's');
    } else if (letter == 'a' || letter == 'b' || letter == 'B') {
      result += "ampm";
    }
  }
  return result;
}

std::string PatternOf(icu::DateFormat* created, const std::string& fallback) {
  const std::unique_ptr<icu::DateFormat> format(created);
  const auto* simple = dynamic_cast<const icu::SimpleDateFormat*>(format.get());
  if (!simple) return fallback;
  icu::UnicodeString pattern;
  return ToPattern(ToText(simple->toPattern(pattern)));
}

// What stands between the first two numbers of a pattern, unless it is a word.
std::string SeparatorOf(std::string_view pattern, const std::string& fallback) {
  constexpr std::string_view kLetters = "dmyhns";
  const std::size_t begin = pattern.find_first_not_of(kLetters, pattern.find_first_of(kLetters));
  const std::size_t end = pattern.find_first_of(kLetters, begin);
  if (end == std::string_view::npos) return fallback;
  const std::string_view separator = pattern.substr(begin, end - begin);
  return std::string(separator.find('\'') == separator.npos ? separator : fallback);
}

// What the host program has set for a category, or else the user: "en_GB". English texts with the
// dates of another country are common.
std::string LocaleOf(int category, const char* variable) {
  const auto language_of = [](std::string_view name) {
    return std::string(name.substr(0, name.find_first_of(".@")));
  };
  const auto is_set = [](const std::string& language) {
    return !language.empty() && language != "C" && language != "POSIX";
  };
  const std::string set = language_of(std::setlocale(category, nullptr));
  if (is_set(set)) return set;
  for (const char* name : {"LC_ALL", variable, "LANG"}) {
    const char* const value = std::getenv(name);
    if (!value || !*value) continue;
    const std::string language = language_of(value);
    return is_set(language) ? language : "en_US";
  }
  return "en_US";
}

}  // namespace

FormatSettings FormatSettings::ForLocale(const std::string& name) {
  UErrorCode status = U_ZERO_ERROR;
  icu::Locale locale(name.c_str());
  locale.setKeywordValue("calendar", "gregorian", status);
  locale.setKeywordValue("numbers", "latn", status);  // separators that go with our digits

  FormatSettings settings;
  const auto date_pattern = [&](icu::DateFormat::EStyle style, const std::string& fallback) {
    return PatternOf(icu::DateFormat::createDateInstance(style, locale), fallback);
  };
  const auto time_pattern = [&](icu::DateFormat::EStyle style, const std::string& fallback) {
    return PatternOf(icu::DateFormat::createTimeInstance(style, locale), fallback);
  };
  settings.ShortDateFormat = date_pattern(icu::DateFormat::kShort, settings.ShortDateFormat);
  settings.LongDateFormat = date_pattern(icu::DateFormat::kFull, settings.LongDateFormat);
  settings.ShortTimeFormat = time_pattern(icu::DateFormat::kShort, settings.ShortTimeFormat);
  settings.LongTimeFormat = time_pattern(icu::DateFormat::kMedium, settings.LongTimeFormat);
  settings.DateSeparator = SeparatorOf(settings.ShortDateFormat, settings.DateSeparator);
  settings.TimeSeparator = SeparatorOf(
      settings.LongTimeFormat.substr(settings.LongTimeFormat.find('h')), settings.TimeSeparator);

  const icu::DateFormatSymbols names(locale, status);
  const icu::DecimalFormatSymbols numbers(locale, status);
  if (U_FAILURE(status)) return settings;  // English names: readable everywhere
  settings.DecimalSeparator =
      ToText(numbers.getConstSymbol(icu::DecimalFormatSymbols::kDecimalSeparatorSymbol));
  settings.ThousandSeparator =
      ToText(numbers.getConstSymbol(icu::DecimalFormatSymbols::kGroupingSeparatorSymbol));
  std::int32_t count = 0;
  const auto* halves = names.getAmPmStrings(count);
  settings.TimeAMString = ToText(halves[0]);
  settings.TimePMString = ToText(halves[1]);
  const auto* short_months = names.getShortMonths(count);
  const auto* long_months = names.getMonths(count);
  for (int i = 0; i < 12; ++i) {
    std::string& name = settings.ShortMonthNames[i] = ToText(short_months[i]);
    if (name.ends_with('.')) name.pop_back();  // "03-Sept-2026"
    settings.LongMonthNames[i] = ToText(long_months[i]);
  }
  const auto* short_days = names.getShortWeekdays(count);
  const auto* long_days = names.getWeekdays(count);
  for (int i = 0; i < 7; ++i) {
    const int day = i == 6 ? UCAL_SUNDAY : UCAL_MONDAY + i;
    settings.ShortDayNames[i] = ToText(short_days[day]);
    settings.LongDayNames[i] = ToText(long_days[day]);
  }
  return settings;
}

const FormatSettings& FixedFormatSettings() {
  static const FormatSettings settings = [] {
    FormatSettings fixed;
    fixed.ShortDateFormat = "yyyy/MM/dd";
    fixed.ShortTimeFormat = "h:mm AMPM";
    return fixed;
  }();
  return settings;
}

const FormatSettings& UserFormatSettings() {
  static const FormatSettings settings = [] {
    FormatSettings own = FormatSettings::ForLocale(LocaleOf(LC_TIME, "LC_TIME"));
    const auto numbers = FormatSettings::ForLocale(LocaleOf(LC_NUMERIC, "LC_NUMERIC"));
    own.DecimalSeparator = numbers.DecimalSeparator;
    own.ThousandSeparator = numbers.ThousandSeparator;
    return own;
  }();
  return settings;
}

const std::string& UserLocaleName() {
  static const std::string name = [] {
    const icu::Locale& locale = icu::Locale::getDefault();
    return std::string(locale == icu::Locale("en_US_POSIX") ? "en_US" : locale.getName());
  }();
  return name;
}

}  // namespace station
