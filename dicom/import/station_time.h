#pragma once

#include "data/dicomtypes/dicom_dates.h"
#include "dicom/attribute.h"
#include "foundation/utc_offset.h"

namespace station {

// Most times in the database are told by the station's clock. An object has them in its own UTC
// offset.
inline void WriteStationTime(TDateTime value, int utc_offset, Text& date, Text& time) {
  const int station_offset = GetLocalUTCOffset(value);
  date = ConvertDateTimeToDicomDAForBias(station_offset, utc_offset, value);
  time = ConvertDateTimeToDicomTMForBias(station_offset, utc_offset, value);
}

}  // namespace station
