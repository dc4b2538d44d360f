#include "foundation/dates.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <iostream>
#include <limits>

namespace station {
namespace {

constexpr double kMillisecond = 1.0 / 86'400'000;

TEST(Dates, DecodesAndEncodes) {
  const struct {
    TDateTime value;
    CalendarTime parts;
  } cases[] = {
      {0, {}},
      {0.75, {.hour = 18}},
      {-1.25, {1899, 12, 29, 6}},  // the time counts forward before day 0 too
      {kNoDate, {1799, 12, 31}},
      {43861.5, {2020, 1, 31, 12}},
      {2958465, {9999, 12, 31}},
      {EncodeDate(2020, 2, 29) + EncodeTime(23, 59, 59, 999), {2020, 2, 29, 23, 59, 59, 999}},
  };
  for (const auto& [value, parts] : cases) {
    EXPECT_EQ(DecodeDateTime(value), parts) << value;
    EXPECT_NEAR(TryEncodeDateTime(parts).value(), value, kMillisecond / 2);
  }
  EXPECT_EQ(DecodeDateTime(EncodeDate(2020, 1, 1) - kMillisecond / 10), (CalendarTime{2020, 1, 1}));
}

TEST(Dates, ASecondLaterIsNewerAtAnyTime) {
  for (int second = 0; second < 59; ++second) {
    const TDateTime time = EncodeDate(2026, 12, 29) + EncodeTime(8, 30, second);
    const TDateTime next = EncodeDate(2026, 12, 29) + EncodeTime(8, 30, second + 1);
    EXPECT_TRUE(IsNewer(next, time)) << second;
    EXPECT_FALSE(IsNewer(next - kMillisecond, time)) << second;
  }
}

TEST(Dates, RefusesWhatIsNoMoment) {
  EXPECT_THROW(EncodeDate(2021, 2, 29), EConvertError);
  EXPECT_THROW(EncodeDate(0, 1, 1), EConvertError);
  EXPECT_THROW(EncodeDate(2020, 0x10001, 1), EConvertError);
  EXPECT_THROW(EncodeTime(24, 0, 0), EConvertError);
  // What a message may hold in place of a date.
  for (const double value : {std::numeric_limits<double>::quiet_NaN(), -1e300, 1e300}) {
    const int year = DecodeDateTime(value).year;
    EXPECT_TRUE(year == 1 || year == 9999);
    EXPECT_EQ(ZRDateTimeToStr(value), "");
  }
}

TEST(Dates, ReadsWhatServicesWrite) {
  const TDateTime evening = EncodeDate(2026, 12, 21) + EncodeTime(18, 5, 9, 250);
  EXPECT_EQ(DateTimeToISO8601(evening), "2026-12-21T18:05:09.250");
  for (const char* text : {"2026-12-21T18:05:09.250", "2026-12-21T18:05:09.25",
                           "2026-12-21T18:05:09.2504999Z", "2026-12-21T18:05:09.25-05:00"}) {
    EXPECT_EQ(TryISO8601ToDateTime(text), evening) << text;
  }
  EXPECT_EQ(TryISO8601ToDateTime("1970-01-31"), EncodeDate(1970, 1, 31));
  for (const char* text :
       {"", "2026-12-21T", "2026-12-21 18:05:09", "2026-13-21", "2026-12-21T18:05",
        "2026-12-21T18:05:09x", "2026-12-21T18:05:09+5", "-026-12-21"}) {
    EXPECT_FALSE(TryISO8601ToDateTime(text)) << text;
  }
}

TEST(Dates, MonthsAndAges) {
  const TDateTime march = EncodeDate(2024, 3, 31) + 0.5;
  EXPECT_EQ(StartOfPreviousMonth(march), EncodeDate(2024, 2, 1));
  EXPECT_EQ(FormatDateTime("yyyy-mm-dd hh:nn:ss.zzz", EndOfNextMonth(march)),
            "2024-04-30 23:59:59.999");
  EXPECT_EQ(StartOfPreviousMonth(EncodeDate(2024, 1, 1)), EncodeDate(2023, 12, 1));

  const TDateTime birth = EncodeDate(2000, 2, 29);
  EXPECT_EQ(YearsBetweenDates(birth, EncodeDate(2026, 2, 28)), 25);
  EXPECT_EQ(YearsBetweenDates(birth, EncodeDate(2026, 3, 1)), 26);
  EXPECT_EQ(YearsBetweenApprox(birth, birth + 365), 0);
  EXPECT_EQ(YearsBetweenApprox(birth, birth + 366), 1);
}

TEST(Dates, FormatsPatterns) {
  const TDateTime value = EncodeDate(2026, 12, 21) + EncodeTime(15, 4, 5, 60);
  const struct {
    std::string pattern, expected;
  } cases[] = {
      {"yyyy-mm-dd hh:nn:ss.zzz", "2026-12-21 15:04:05.060"},
      {"YYYYMMDD HH:MM", "20261221 15:04"},  // minutes behind an hour
      {"d/m/yy h:n:s z", "21/12/26 15:4:5 60"},
      {"ddd, dddd, mmm, mmmm", "Mon, Monday, Dec, December"},
      {"h:mm AMPM", "3:04 PM"},
      {"hh am/pm a/p", "03 pm p"},
      {"ampm hh 'am/pm'", "PM 03 am/pm"},
      {"hh 'am/pm'", "15 am/pm"},
      {"\"day\" d 'hh' x 'open", "day 21 hh x open"},
      {"ddddd t", "2026/12/21 3:04 PM"},
      {"c", "2026/12/21 3:04:05 PM"},
      {"", ""},
  };
  for (const auto& [pattern, expected] : cases) {
    EXPECT_EQ(FormatDateTime(pattern, value, FixedFormatSettings()), expected) << pattern;
  }
  EXPECT_EQ(FormatDateTime("h ampm", 0.0, FixedFormatSettings()), "12 AM");
  EXPECT_EQ(FormatDateTime("c", 1.0, FixedFormatSettings()), "1899/12/31");
  // Where people write "15 h 04", a pattern with a colon still means a colon.
  EXPECT_EQ(FormatDateTime("hh:nn", value, FormatSettings::ForLocale("fr_CA")), "15:04");
}

// In a process of its own, since the settings are read once.
TEST(Dates, FollowTheUsersFormatsWhateverTheLanguage) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  unsetenv("LC_ALL");
  setenv("LANG", "en_US.UTF-8", 1);
  setenv("LC_TIME", "en_GB.UTF-8", 1);
  setenv("LC_NUMERIC", "de_DE.UTF-8", 1);
  EXPECT_EXIT(
      {
        const FormatSettings& user = UserFormatSettings();
        std::cerr << FormatDateTime("ddddd", EncodeDate(1950, 4, 3)) << " " << user.DecimalSeparator
                  << " " << user.ThousandSeparator;
        std::_Exit(0);
      },
      ::testing::ExitedWithCode(0), "^03/04/1950 , \\.");
  for (const char* name : {"LANG", "LC_TIME", "LC_NUMERIC"}) unsetenv(name);
}

TEST(Dates, HaveNoDotBehindAShortMonth) {
  const FormatSettings german = FormatSettings::ForLocale("de_DE");
  EXPECT_EQ(FormatDateTime("dd-mmm-yyyy", EncodeDate(2026, 9, 3), german), "03-Sept-2026");
}

// Beside English texts, and with the digits that the station writes.
TEST(Dates, ReadFromLeftToRightInArabicCountries) {
  const FormatSettings egyptian = FormatSettings::ForLocale("ar_EG");
  EXPECT_EQ(FormatDateTime("ddddd", EncodeDate(1970, 1, 2), egyptian), "2/1/1970");
  EXPECT_EQ(egyptian.DecimalSeparator, ".");
}

TEST(Dates, GivesNoTextForNoDate) {
  EXPECT_EQ(ZRDateTimeToStr(0), "");
  EXPECT_EQ(ZRDateTimeToStr(kNoDate), "");
  EXPECT_EQ(ZRDateToStr(1'000'000), "");
  EXPECT_EQ(ZRDateTimeToShortStr(kNoDate), "");
  EXPECT_EQ(ZRDateTimeToFormatStr("yyyy", 0), "");
  EXPECT_NE(ZRDateToStr(1), "");
}

TEST(Dates, HttpDate) {
  const std::string date = GetCurrentHTTPDate();
  EXPECT_EQ(date.size(), 29u) << date;
  EXPECT_TRUE(date.ends_with(" GMT"));
}

// What the station shows can be typed again, in the formats of very different locales.
TEST(Dates, ReadsWhatLocalesWrite) {
  for (const char* locale :
       {"en_US", "en_GB", "de_DE", "fr_FR", "fr_CA", "sv_SE", "fi_FI", "da_DK", "hu_HU", "bg_BG",
        "es_MX", "ko_KR", "ja_JP", "zh_TW", "th_TH", "ar_EG"}) {
    for (const TDateTime value :
         {EncodeDate(1958, 2, 3), EncodeDate(2026, 11, 12) + EncodeTime(0, 30, 7),
          EncodeDate(2008, 7, 6) + EncodeTime(21, 5, 9)}) {
      const std::string text = DateTimeToStrWithLocale(locale, value);
      const auto read = ZRTryStrToDateTimeWithLocale(text, locale);
      ASSERT_TRUE(read) << locale << " " << text;
      EXPECT_NEAR(*read, value, kMillisecond) << locale << " " << text;
    }
  }
}

TEST(Dates, ReadsWhatPeopleType) {
  const TDateTime day = EncodeDate(2020, 1, 31);
  const struct {
    std::string text, locale;
    std::optional<TDateTime> expected;
  } cases[] = {
      {"1/31/2020", "en_US", day},
      {"31.01.20", "de_DE", day},
      {"31.1.58", "de_DE", EncodeDate(1958, 1, 31)},
      {"2020-01-31", "de_DE", day},
      {"2020-01-31T13:45:00.5", "en_US", day + EncodeTime(13, 45, 0, 500)},
      {"Fri, Jan 31, 2020 1:45 pm", "en_US", day + EncodeTime(13, 45, 0)},
      {"31 January 2020", "en_US", day},
      {"31 de enero de 2020", "es_MX", day},
      {"martes, 4 de agosto de 2020", "es_MX", EncodeDate(2020, 8, 4)},  // begins like "mar"
      {"5 مارس 2015", "ar_EG", EncodeDate(2015, 3, 5)},                  // begins like "PM"
      {"31.12.2020", "sv_SE", EncodeDate(2020, 12, 31)},
      {"13:45", "de_DE", EncodeTime(13, 45, 0)},
      {"12:15 AM", "en_US", EncodeTime(0, 15, 0)},
      {"1/31/2020 1 PM", "en_US", day + EncodeTime(13, 0, 0)},
      {"2/30/2020", "en_US", std::nullopt},
      {"1/2020", "en_US", std::nullopt},
      {"Jan Feb 2020", "en_US", std::nullopt},
      {"31.01.2020 25:00", "de_DE", std::nullopt},
      {"31.01.2020 x", "de_DE", std::nullopt},
      {"1/2/3/4/5/6/7/8/9", "en_US", std::nullopt},
      {"99999999999", "en_US", std::nullopt},
      {"", "en_US", std::nullopt},
  };
  for (const auto& c : cases) {
    const auto read = ZRTryStrToDateTimeWithLocale(c.text, c.locale);
    ASSERT_EQ(read.has_value(), c.expected.has_value()) << c.text;
    EXPECT_NEAR(read.value_or(0), c.expected.value_or(0), kMillisecond) << c.text;
  }
  EXPECT_EQ(ZRStrToDateTimeWithLocale("no date"), kNoDate);
}

}  // namespace
}  // namespace station
