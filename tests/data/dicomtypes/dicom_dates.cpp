/*
 * Checks how DICOM dates, times, offsets and date-times are read, written, shown and moved between
 * time zones. A TDateTime counts days, with the time of day as its fraction, and offsets are
 * minutes, positive east of UTC. Most tests run a table of texts through one function and name the
 * failing text. Readers come in two kinds: those that throw on bad text and those that return an
 * empty optional, and some tables check both. The last two tests cover age texts and plain clock
 * arithmetic.
 */
#include "data/dicomtypes/dicom_dates.h"

#include <gtest/gtest.h>

#include "data/dicomtypes/age_span.h"
#include "foundation/utc_offset.h"

namespace station {
namespace {

// A day is 1, so a millisecond is one part in 86,400,000.
constexpr double kMillisecond = 1.0 / 86'400'000;

// The fixed settings keep the expected texts independent of the machine's locale.
std::string Show(TDateTime value) {
  return FormatDateTime("yyyy-mm-dd hh:nn:ss.zzz", value, FixedFormatSettings());
}
std::string Show(const std::optional<TDateTime>& value) {
  return value ? Show(*value) : "none";
}

TEST(DicomDates, ReadsDates) {
  EXPECT_EQ(DA("20200131").Date(), EncodeDate(2020, 1, 31));
  EXPECT_EQ(DA(" 2020.01.31").Date(), EncodeDate(2020, 1, 31));
  EXPECT_EQ(DA("2020-01-31").Date(), EncodeDate(2020, 1, 31));
  EXPECT_EQ(DA("18000101").Date(), EncodeDate(1800, 1, 1));
  // The time of day is dropped, not rounded up to the next day.
  EXPECT_EQ(DA(EncodeDate(2020, 1, 31) + 0.9).StrValue(), "20200131");
  // 17991231 is the day before the earliest date accepted above. A text with too few digits, such
  // as the seven of 2020131, is reported like an empty one.
  const struct {
    std::string text, message;
  } faults[] = {
      {"17991231", "Invalid Date:17991231"}, {"20200230", "Invalid Date:20200230"},
      {"2020013x", "Invalid Date:2020013x"}, {"2020131", "Invalid Date: empty string"},
      {"", "Invalid Date: empty string"},
  };
  for (const auto& [text, message] : faults) {
    EXPECT_EQ(TryDicomDAToDate(text), std::nullopt);
    // The message matters as well as the type, so the exception is caught here by hand.
    try {
      DA(text).Date();
      FAIL() << text;
    } catch (const EDicomDataConvertError& error) {
      EXPECT_EQ(error.what(), message);
    }
  }
}

TEST(DicomDates, ReadsTimes) {
  // With an odd number of digits the hour has one digit: 930 is 9:30 and 11500.5 is 1:15:00.5.
  // Fractions are cut to milliseconds, a fourth part after a colon is ignored, second 60 becomes
  // 59 and empty text is midnight.
  const struct {
    std::string text;
    TDateTime expected;
  } cases[] = {
      {"93000", EncodeTime(9, 30, 0)},          {"930", EncodeTime(9, 30, 0)},
      {"11500.5", EncodeTime(1, 15, 0, 500)},   {"1:15:00", EncodeTime(1, 15, 0)},
      {"1230", EncodeTime(12, 30, 0)},          {"12", EncodeTime(12, 0, 0)},
      {"123005.5", EncodeTime(12, 30, 5, 500)}, {"123005.123456", EncodeTime(12, 30, 5, 123)},
      {"12:30:05", EncodeTime(12, 30, 5)},      {"12:30:05:123", EncodeTime(12, 30, 5)},
      {"235960", EncodeTime(23, 59, 59)},       {"", 0},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(TM(text).Time(), expected) << text;
  for (const char* text : {"1260", "12x0", "123005.x", "noon"}) {
    EXPECT_THROW(TM(text).Time(), EConvertError) << text;
    EXPECT_EQ(TryDicomTMToTime(text), std::nullopt) << text;
  }
}

TEST(DicomDates, MatchingRanges) {
  // A missing end is filled with the first or last day the station can handle, and what follows a
  // blank is ignored.
  const struct {
    std::string text, start, end;
  } dates[] = {
      {"20200131", "2020-01-31", "2020-01-31"},
      {"-20200131", "0100-01-01", "2020-01-31"},
      {"20200131-", "2020-01-31", "9999-12-31"},
      {"20200131-20200229", "2020-01-31", "2020-02-29"},
      {"20200131 12:00", "2020-01-31", "2020-01-31"},
      {"", "0100-01-01", "9999-12-31"},
  };
  for (const auto& [text, start, end] : dates) {
    const DateTimeRange range = DA(text).GetRange();
    EXPECT_EQ(Show(range.Start).substr(0, 10), start) << text;
    EXPECT_EQ(Show(range.End).substr(0, 10), end) << text;
  }
  // A bad end must not turn into an open one, which would match far too much.
  EXPECT_THROW(DA("20200131-20200230").GetRange(), EDicomDataConvertError);

  // A single time spans one second, as 1200 ends at 12:00:01. For 235959 the end stays where it
  // is, since one second more would leave the day.
  const struct {
    std::string text, start, end;
  } times[] = {
      {"1200-", "12:00:00", "23:59:59"},     {"-1200", "00:00:00", "12:00:00"},
      {"1200", "12:00:00", "12:00:01"},      {"235959", "23:59:59", "23:59:59"},
      {"08-093000", "08:00:00", "09:30:00"}, {"", "00:00:00", "23:59:59"},
  };
  for (const auto& [text, start, end] : times) {
    const DateTimeRange range = TM(text).GetRange();
    EXPECT_EQ(Show(range.Start).substr(11, 8), start) << text;
    EXPECT_EQ(Show(range.End).substr(11, 8), end) << text;
  }
}

TEST(DicomDates, WritesDateTimes) {
  const TDateTime value = EncodeDate(2020, 1, 1) + EncodeTime(23, 0, 5, 7);
  EXPECT_EQ(ConvertDateTimeToDicomDA(value), "20200101");
  EXPECT_EQ(ConvertDateTimeToDicomTM(value), "230005");
  EXPECT_EQ(ConvertDateTimeToDicomDT(value), "20200101230005.007000");
  // The first number is the offset the value is in, the second the one it is written in: 23:00 at
  // -300 minutes is 04:00 UTC on the next day.
  EXPECT_EQ(ConvertDateTimeToDicomDTForBias(-300, 0, value), "20200102040005.007000+0000");
  EXPECT_EQ(ConvertDateTimeToDicomDAForBias(-300, 0, value), "20200102");
  EXPECT_EQ(ConvertDateTimeToDicomTMForBias(0, -30, value), "223005");
  // This day number lies far beyond year 9999, so there is nothing to write.
  EXPECT_EQ(ConvertDateTimeToDicomDTWithBias(330, 1e9), "");
}

TEST(DicomDates, Offsets) {
  for (const auto& [bias, text] :
       {std::pair(-300, "-0500"), {330, "+0530"}, {0, "+0000"}, {-30, "-0030"}}) {
    EXPECT_EQ(GetTimeBiasStr(bias), text);
    EXPECT_EQ(GetTimeBiasInt(text), bias);
  }
  for (const char* text : {"", "+05", "+05x0", "0500"}) {
    EXPECT_THROW(GetTimeBiasInt(text), EConvertError) << text;
  }
}

TEST(DicomDates, ReadsDateTimes) {
  // An offset in the text is taken off and the wanted one added: 12:00+0500 is 07:00 UTC, and
  // 08:00 for 60. Text without an offset keeps its clock time whatever the bias. An incomplete
  // offset makes the whole text unreadable.
  const struct {
    std::string text;
    int bias;
    std::string expected;
  } cases[] = {
      {"20200101120000+0500", 0, "2020-01-01 07:00:00.000"},
      {"20200101120000+0500", 60, "2020-01-01 08:00:00.000"},
      {"20200101120000", 60, "2020-01-01 12:00:00.000"},
      {"20200101020000.25-0500", 0, "2020-01-01 07:00:00.250"},
      {"18500101030000+0500", 0, "1849-12-31 22:00:00.000"},  // before day 0
      {"20200101", 0, "2020-01-01 00:00:00.000"},
      {"20200101120000+05", 0, "none"},
      {"2020", 0, "none"},
      {"", 0, "none"},
  };
  for (const auto& [text, bias, expected] : cases) {
    EXPECT_EQ(Show(ConvertDicomDTToDateTime(text, bias)), expected) << text;
  }
  EXPECT_EQ(Show(ConvertDicomDAAndTMToDateTime("2020.01.01", "12:00", "+0500", 0)),
            "2020-01-01 07:00:00.000");
  EXPECT_EQ(Show(ConvertDicomDAAndTMToDateTime("20200101", "", "+0100", 60)),
            "2020-01-01 00:00:00.000");
  EXPECT_EQ(ConvertDicomDAAndTMToDateTime("20200101", "12", "", 0), std::nullopt);
  EXPECT_EQ(ConvertDicomDAAndTMToDateTime("2020011", "120000", "+0100", 0), std::nullopt);
  // Dates before day 0 are negative while their time still counts forward within the day, so a
  // time can't simply be added.
  EXPECT_EQ(Show(TryDicomDAAndTMToDateTime("18500101", "06")), "1850-01-01 06:00:00.000");
}

TEST(DicomDates, ShowsTexts) {
  const TDateTime noon = EncodeDate(2020, 1, 1) + 0.5;
  EXPECT_EQ(DicomDAToDisplayStr("20200101"), ZRDateToStr(noon));
  // This date is day 0, which stands for no date.
  EXPECT_EQ(DicomDAToDisplayStr("18991230"), "");
  EXPECT_THROW(DicomDAToDisplayStr("x"), EDicomDataConvertError);
  // The text is converted to UTC for display, so 13:00+0100 shows noon. The function tested below
  // keeps the clock time and names the offset instead.
  EXPECT_EQ(DicomDTToDisplayStr("20200101130000+0100"), ZRDateTimeToStr(noon));
  EXPECT_EQ(DicomDTToDisplayStr("unknown"), "unknown");
  EXPECT_EQ(ConvertDicomDTToDateTimeStr("20200101120000+0530"),
            ZRDateTimeToStr(noon) + " GMT+05:30");
  EXPECT_EQ(ConvertDicomDTToDateTimeStr("20200101120000", "yyyy hh"), "2020 12");
  EXPECT_EQ(ConvertDicomDTToDateTimeStr("20200101120000+"), "");
  EXPECT_EQ(GetDicomDTDatePart("20200101120000+0530"), "20200101");
  EXPECT_EQ(GetDicomDTTimePart("20200101120000+0530"), "120000+0530");
  EXPECT_EQ(GetDicomDTTimePart("2020"), "");
}

TEST(AgeSpan, ChoosesTheUnits) {
  // At most two units are shown, and each is followed by a blank. 10.5 days give one week and
  // three days; 800 days show the years alone, though two months are left over.
  const struct {
    double days;
    std::string expected;
  } cases[] = {
      {0, "0 days "},
      {1, "1 day "},
      {10.5, "1 week 3 days "},
      {40.5, "1 month 1 week "},
      {400.5, "1 year 1 month "},
      {800, "2 years "},
      {366, "1 year "},
      {-1, ""},
  };
  for (const auto& [days, expected] : cases)
    EXPECT_EQ(FormatAgeSpan(40000, 40000 + days), expected) << days;

  const TDateTime birth = EncodeDate(1983, 3, 1);
  // 365.5 days have passed, but the birthday is still half a day away. Dividing by 365 would give
  // a year here.
  EXPECT_EQ(FormatAgeSpan(birth, EncodeDate(1984, 2, 29) + 0.5), "11 months 4 weeks ");
  EXPECT_EQ(FormatAgeSpan(birth, EncodeDate(2026, 3, 1)), "43 years ") << "the birthday";

  // Just "%d" is replaced, so other percent signs in a phrase come out as they are. An empty
  // phrase falls back to the built-in one.
  const AgePhrases phrases{.Years = "%d Jahre, %s%n", .OneDay = ""};
  EXPECT_EQ(FormatAgeSpan(0, 10000, phrases), "27 Jahre, %s%n");
  EXPECT_EQ(FormatAgeSpan(0, 1, phrases), "1 day ");
}

TEST(UtcOffset, MovesWallClocks) {
  const TDateTime day = EncodeDate(2020, 1, 1);
  // Results are rounded to whole seconds, so half a second before midnight becomes the next day.
  // -1.25 is 06:00 on 29 December 1899; seven hours earlier is 23:00 on the 28th, which is written
  // as -2 minus 23 hours.
  const struct {
    TDateTime value;
    int offset;
    TDateTime expected;
  } cases[] = {
      {day + EncodeTime(23, 30, 0), 60, day + 1 + EncodeTime(0, 30, 0)},
      {day + EncodeTime(0, 30, 0), -60, day - 1 + EncodeTime(23, 30, 0)},
      {day + EncodeTime(23, 59, 59, 500), 0, day + 1},
      {day + EncodeTime(23, 59, 59), 0, day + EncodeTime(23, 59, 59)},  // the end of a day stays
      {-1.25, -7 * 60, EncodeDate(1899, 12, 28) - EncodeTime(23, 0, 0)},
      {-1.25, 24 * 60, 0.25},
  };
  for (const auto& [value, offset, expected] : cases) {
    EXPECT_NEAR(ConvertTimeFromUTC(offset, value), expected, kMillisecond / 2);
    EXPECT_NEAR(ConvertTimeToUTC(-offset, value), expected, kMillisecond / 2);
  }
  // From -300 to 60 is 360 minutes, a quarter of a day.
  EXPECT_NEAR(CovertTimeFromZONEAtoZONEB(-300, 60, day + 0.5), day + 0.75, kMillisecond);
  // The clock is read before and after the call, so a slow run can't fail the test.
  const TDateTime before = Now();
  const TDateTime now = GetNowInUTCOffset(GetLocalUTCOffset());
  EXPECT_GT(now, before - 2 * kMillisecond);
  EXPECT_LT(now, Now() + 2 * kMillisecond);
}

}  // namespace
}  // namespace station
