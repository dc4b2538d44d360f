#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "data/dicomtypes/dicom_errors.h"
#include "foundation/dates.h"

namespace station {

// DICOM's dates (DA), times (TM) and date-times (DT), as texts and as values. UTC offsets, called
// biases here, are minutes east of UTC and read "+0530" and "-0500" in a DT.

struct DateTimeRange {
  TDateTime Start;
  TDateTime End;
};

// "20200131"; "2020.01.31" is taken too.
class DA {
 public:
  explicit DA(std::string_view text);
  explicit DA(TDateTime date);

  const std::string& StrValue() const { return text_; }
  // Throws EDicomDataConvertError on what is no date since 1800.
  TDateTime Date() const;
  // What a matching value covers: one date, "20200101-", "-20200131" or "20200101-20200131"; all
  // dates for any other length.
  DateTimeRange GetRange() const;

 private:
  std::string text_;
};

// "123005.5", and down to the hour alone; "12:30:05" is taken too, and so is an hour that has lost
// its leading zero.
class TM {
 public:
  explicit TM(std::string_view text);
  explicit TM(TDateTime time);

  const std::string& StrValue() const { return text_; }
  // Throws EConvertError on what is no time of day. Midnight for an empty text.
  TDateTime Time() const;
  // One second, or from and to around a "-"; the whole day for an empty text.
  DateTimeRange GetRange() const;

 private:
  std::string text_;
};

// Empty for what lies outside the calendar.
std::string ConvertDateTimeToDicomDA(TDateTime value);
std::string ConvertDateTimeToDicomTM(TDateTime value);
std::string ConvertDateTimeToDicomDT(TDateTime value);
std::string ConvertDateTimeToDicomDTWithBias(int bias, TDateTime value);
// The same for a wall clock of `source_bias`, as that of `target_bias` shows it.
std::string ConvertDateTimeToDicomDAForBias(int source_bias, int target_bias, TDateTime value);
std::string ConvertDateTimeToDicomTMForBias(int source_bias, int target_bias, TDateTime value);
std::string ConvertDateTimeToDicomDTForBias(int source_bias, int target_bias, TDateTime value);

std::string GetTimeBiasStr(int bias);
// Throws EConvertError.
int GetTimeBiasInt(std::string_view text);
// Nothing for "Z" or "+01:00", which some devices write.
std::optional<int> TryGetTimeBias(std::string_view text);

// Nothing for what can't be read. An empty DA is no date, an empty TM is midnight.
std::optional<TDateTime> TryDicomDAToDate(std::string_view da);
std::optional<TDateTime> TryDicomTMToTime(std::string_view tm);
std::optional<TDateTime> TryDicomDAAndTMToDateTime(std::string_view da, std::string_view tm);
// As the clock of `target_bias` shows it; without an offset of its own a DT is taken as that.
std::optional<TDateTime> ConvertDicomDTToDateTime(std::string_view dt, int target_bias);
// The same for parts. Nothing without an offset.
std::optional<TDateTime> ConvertDicomDAAndTMToDateTime(std::string_view da, std::string_view tm,
                                                       std::string_view offset, int target_bias);

std::string GetDicomDTDatePart(std::string_view dt);
std::string GetDicomDTTimePart(std::string_view dt);  // with the offset

// Texts for the user; empty for empty ones. The first two throw on invalid values, the third shows
// them as they are.
std::string DicomDAToDisplayStr(std::string_view da);
std::string DicomTMToDisplayStr(std::string_view tm);
std::string DicomDTToDisplayStr(std::string_view dt);  // in UTC
// In the DT's own zone, which is named behind it: " GMT+05:30". Empty for what can't be read.
std::string ConvertDicomDTToDateTimeStr(std::string_view dt, std::string_view format = {});

}  // namespace station
