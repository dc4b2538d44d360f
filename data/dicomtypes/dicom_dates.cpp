#include "data/dicomtypes/dicom_dates.h"

#include <algorithm>
#include <cstdlib>

#include "foundation/text.h"

namespace station {
namespace {

std::string Without(std::string_view text, char separator) {
  std::string result = Trim(text);
  std::erase(result, separator);
  return result;
}

// Nothing unless the characters are all there and all digits.
std::optional<int> Digits(std::string_view text, std::size_t position, std::size_t count) {
  if (text.size() < position + count) return std::nullopt;
  int value = 0;
  for (const char c : text.substr(position, count)) {
    if (c < '0' || c > '9') return std::nullopt;
    value = value * 10 + (c - '0');
  }
  return value;
}

std::optional<TDateTime> ParseDate(std::string_view text) {
  const auto year = Digits(text, 0, 4);
  const auto month = Digits(text, 4, 2);
  const auto day = Digits(text, 6, 2);
  if (text.size() != 8 || !year || !month || !day || *year < 1800) return std::nullopt;
  return TryEncodeDateTime({.year = *year, .month = *month, .day = *day});
}

std::optional<TDateTime> ParseTime(std::string text) {
  // Digits come in pairs, unless a program has taken the time for a number.
  const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  if ((digits < 6 && digits % 2 == 1) || Digits(text, 0, 2).value_or(0) > 23)
    text.insert(0, 1, '0');
  const std::size_t end = std::min(text.find('.'), text.size());
  CalendarTime time;
  int* const parts[] = {&time.hour, &time.minute, &time.second};
  for (std::size_t i = 0; i < 3 && end >= 2 * i + 2; ++i) {
    const auto value = Digits(text, 2 * i, 2);
    if (!value) return std::nullopt;
    *parts[i] = *value;
  }
  if (time.second == 60) time.second = 59;  // a leap second, which the calendar lacks
  if (end + 1 < text.size()) {
    std::string fraction = text.substr(end + 1, 3);
    fraction.resize(3, '0');
    const auto value = Digits(fraction, 0, 3);
    if (!value) return std::nullopt;
    time.millisecond = *value;
  }
  return TryEncodeDateTime(time);
}

TDateTime Join(TDateTime date, TDateTime time) {
  return date < 0 ? date - time : date + time;
}

struct DTParts {
  std::string_view date;
  std::string_view time;
  std::string_view offset;  // with its sign; empty when the text has none
};

DTParts SplitDT(std::string_view dt) {
  const std::string_view date = dt.substr(0, 8);
  const std::string_view rest = dt.substr(date.size());
  std::size_t sign = rest.find('+');
  if (sign == std::string_view::npos) sign = std::min(rest.find('-'), rest.size());
  return {date, rest.substr(0, sign), rest.substr(sign)};
}

std::string FormatDicom(std::string_view pattern, TDateTime value) {
  static const TDateTime first = EncodeDate(1, 1, 1);
  static const TDateTime end = EncodeDate(9999, 12, 31) + 1;
  return value >= first && value < end ? FormatDateTime(pattern, value, FixedFormatSettings()) : "";
}

}  // namespace

DA::DA(std::string_view text) : text_(Without(text, '.')) {
  // Some programs write "2024-12-31". Otherwise a dash parts the ends of a range.
  if (text_.size() == 10 && text_[4] == '-' && text_[7] == '-') std::erase(text_, '-');
}
DA::DA(TDateTime date) : text_(ConvertDateTimeToDicomDA(date)) {}

TDateTime DA::Date() const {
  if (const auto date = ParseDate(text_)) return *date;
  throw EDicomDataConvertError(text_.size() == 8 ? "Invalid Date:" + text_
                                                 : "Invalid Date: empty string");
}

DateTimeRange DA::GetRange() const {
  static const DateTimeRange all = {EncodeDate(100, 1, 1), EncodeDate(9999, 12, 31)};
  const std::string_view text = text_;
  const auto date = [text](std::size_t position) { return DA(text.substr(position, 8)).Date(); };
  const std::size_t size = text.size() >= 10 && text.size() <= 16 ? 8 : text.size();
  switch (size) {
    case 8:
      return {date(0), date(0)};
    case 9:
      return text.front() == '-' ? DateTimeRange{all.Start, date(1)}
                                 : DateTimeRange{date(0), all.End};
    case 17:
      return {date(0), date(9)};
    default:
      return all;
  }
}

TM::TM(std::string_view text) : text_(Without(text, ':')) {}
TM::TM(TDateTime time) : text_(ConvertDateTimeToDicomTM(time)) {}

TDateTime TM::Time() const {
  if (const auto time = ParseTime(text_)) return *time;
  throw EConvertError("'" + text_ + "' is not a valid time");
}

DateTimeRange TM::GetRange() const {
  static const TDateTime last = EncodeTime(23, 59, 59);
  if (text_.empty()) return {0, last};
  const std::size_t dash = text_.find('-');
  if (dash == std::string::npos) {
    const TDateTime start = Time();
    return {start, std::max(start, std::min(start + EncodeTime(0, 0, 1), last))};
  }
  const TM from(std::string_view(text_).substr(0, dash));
  const TM to(std::string_view(text_).substr(dash + 1));
  return {from.Time(), to.StrValue().empty() ? last : to.Time()};
}

std::string ConvertDateTimeToDicomDA(TDateTime value) {
  return FormatDicom("yyyymmdd", value);
}
std::string ConvertDateTimeToDicomTM(TDateTime value) {
  return FormatDicom("hhnnss", value);
}
std::string ConvertDateTimeToDicomDT(TDateTime value) {
  return FormatDicom("yyyymmddhhnnss.zzz\"000\"", value);
}

std::string ConvertDateTimeToDicomDTWithBias(int bias, TDateTime value) {
  const std::string dt = ConvertDateTimeToDicomDT(value);
  return dt.empty() ? dt : dt + GetTimeBiasStr(bias);
}

std::string ConvertDateTimeToDicomDAForBias(int source_bias, int target_bias, TDateTime value) {
  return ConvertDateTimeToDicomDA(IncMinutes(value, target_bias - source_bias));
}

std::string ConvertDateTimeToDicomTMForBias(int source_bias, int target_bias, TDateTime value) {
  return ConvertDateTimeToDicomTM(IncMinutes(value, target_bias - source_bias));
}

std::string ConvertDateTimeToDicomDTForBias(int source_bias, int target_bias, TDateTime value) {
  return ConvertDateTimeToDicomDTWithBias(target_bias,
                                          IncMinutes(value, target_bias - source_bias));
}

std::string GetTimeBiasStr(int bias) {
  const int minutes = std::abs(bias);
  const std::string digits = std::to_string(10000 + minutes / 60 * 100 + minutes % 60).substr(1);
  return (bias < 0 ? "-" : "+") + digits;
}

int GetTimeBiasInt(std::string_view text) {
  const auto hours = Digits(text, 1, 2);
  const auto minutes = Digits(text, 3, 2);
  if (!hours || !minutes) throw EConvertError("'" + std::string(text) + "' is no UTC offset");
  const int bias = *hours * 60 + *minutes;
  return text.front() == '-' ? -bias : bias;
}

std::optional<int> TryGetTimeBias(std::string_view text) {
  try {
    return GetTimeBiasInt(text);
  } catch (const EConvertError&) {
    return std::nullopt;
  }
}

std::optional<TDateTime> TryDicomDAToDate(std::string_view da) {
  return ParseDate(DA(da).StrValue());
}

std::optional<TDateTime> TryDicomTMToTime(std::string_view tm) {
  return ParseTime(TM(tm).StrValue());
}

std::optional<TDateTime> TryDicomDAAndTMToDateTime(std::string_view da, std::string_view tm) {
  const auto date = TryDicomDAToDate(da);
  const auto time = TryDicomTMToTime(tm);
  if (!date || !time) return std::nullopt;
  return Join(*date, *time);
}

std::optional<TDateTime> ConvertDicomDTToDateTime(std::string_view dt, int target_bias) {
  const auto [date, time, offset] = SplitDT(dt);
  auto value = TryDicomDAAndTMToDateTime(date, time);
  if (!value || offset.empty()) return value;
  try {
    return IncMinutes(*value, target_bias - GetTimeBiasInt(offset));
  } catch (const EConvertError&) {
    return std::nullopt;
  }
}

std::optional<TDateTime> ConvertDicomDAAndTMToDateTime(std::string_view da, std::string_view tm,
                                                       std::string_view offset, int target_bias) {
  const std::string date = DA(da).StrValue();
  // The time must not complete a date that lacks a digit.
  if (date.size() < 8 || offset.empty()) return std::nullopt;
  return ConvertDicomDTToDateTime(
      date + (tm.empty() ? "000000" : TM(tm).StrValue()) + std::string(offset), target_bias);
}

std::string GetDicomDTDatePart(std::string_view dt) {
  return std::string(SplitDT(dt).date);
}
std::string GetDicomDTTimePart(std::string_view dt) {
  return std::string(dt.substr(SplitDT(dt).date.size()));
}

std::string DicomDAToDisplayStr(std::string_view da) {
  return da.empty() ? "" : ZRDateToStr(DA(da).Date());
}

std::string DicomTMToDisplayStr(std::string_view tm) {
  return tm.empty() ? "" : FormatDateTime("tt", TM(tm).Time());
}

std::string DicomDTToDisplayStr(std::string_view dt) {
  const auto value = ConvertDicomDTToDateTime(dt, 0);
  return value ? ZRDateTimeToStr(*value) : std::string(dt);
}

std::string ConvertDicomDTToDateTimeStr(std::string_view dt, std::string_view format) {
  const auto [date, time, offset] = SplitDT(dt);
  const auto value = TryDicomDAAndTMToDateTime(date, time);
  if (!value) return {};
  std::string text =
      format.empty() ? ZRDateTimeToStr(*value) : ZRDateTimeToFormatStr(format, *value);
  if (offset.empty()) return text;
  if (!Digits(offset, 1, 4)) return {};
  return text.append(" GMT").append(offset.substr(0, 3)).append(":").append(offset.substr(3, 2));
}

}  // namespace station
