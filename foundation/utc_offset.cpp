/*
 * Converts between UTC and wall-clock times by way of offsets in minutes. The station's offset at
 * a moment comes from localtime_r, and timegm turns calendar parts, read as UTC, into such a
 * moment.
 */
#include "foundation/utc_offset.h"

#include <ctime>

namespace station {

namespace {

int OffsetAt(std::time_t moment) {
  std::tm local{};
  localtime_r(&moment, &local);
  return static_cast<int>(local.tm_gmtoff / 60);
}

// Drops the seconds, as the parts serve only to look up an offset. std::tm counts months from 0
// and years from 1900.
std::tm Parts(TDateTime value) {
  const CalendarTime time = DecodeDateTime(value);
  return {.tm_min = time.minute,
          .tm_hour = time.hour,
          .tm_mday = time.day,
          .tm_mon = time.month - 1,
          .tm_year = time.year - 1900};
}

}  // namespace

int GetLocalUTCOffset() {
  return OffsetAt(std::time(nullptr));
}

int GetLocalUTCOffset(TDateTime local) {
  // std::mktime would answer for an hour that comes twice as it did the last time it was asked.
  std::tm parts = Parts(local);
  const std::time_t as_utc = timegm(&parts);
  // The offset found by reading the local time as UTC is a first estimate; it leads to the likely
  // moment, whose own offset is the answer. At +01:00, 12:00 is looked up again at 11:00 UTC.
  return OffsetAt(as_utc - OffsetAt(as_utc) * 60);
}

TDateTime LocalTimeFromUTC(TDateTime utc) {
  std::tm parts = Parts(utc);
  return ConvertTimeFromUTC(OffsetAt(timegm(&parts)), utc);
}

TDateTime GetNowInUTCOffset(int utc_offset) {
  return ConvertTimeFromUTC(utc_offset, NowUTC());
}

TDateTime ConvertTimeFromUTC(int utc_offset, TDateTime value) {
  const TDateTime moved = IncMinutes(value, utc_offset);
  const CalendarTime time = DecodeDateTime(moved);
  // 23:59:59.999 becomes the next day's 00:00, while exactly 23:59:59.000 stays.
  const bool midnight =
      time.hour == 23 && time.minute == 59 && time.second == 59 && time.millisecond > 0;
  return midnight ? IncMinutes(EncodeDate(time.year, time.month, time.day), 24 * 60) : moved;
}

TDateTime ConvertTimeToUTC(int utc_offset, TDateTime value) {
  return ConvertTimeFromUTC(-utc_offset, value);
}

TDateTime CovertTimeFromZONEAtoZONEB(int utc_offset_a, int utc_offset_b, TDateTime value) {
  return ConvertTimeFromUTC(utc_offset_b, ConvertTimeToUTC(utc_offset_a, value));
}

}  // namespace station
