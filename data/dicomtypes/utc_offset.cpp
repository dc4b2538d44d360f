#include "data/dicomtypes/utc_offset.h"

#include <ctime>

namespace station {

int GetLocalUTCOffset() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  localtime_r(&now, &local);
  return static_cast<int>(local.tm_gmtoff / 60);
}

TDateTime GetNowInUTCOffset(int utc_offset) {
  return ConvertTimeFromUTC(utc_offset, NowUTC());
}

TDateTime ConvertTimeFromUTC(int utc_offset, TDateTime value) {
  const TDateTime moved = IncMinutes(value, utc_offset);
  const CalendarTime time = DecodeDateTime(moved);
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
