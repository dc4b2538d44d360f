#pragma once

#include "foundation/dates.h"

namespace station {

// Wall clocks of different zones. Offsets are minutes east of UTC: 60 is +01:00, -300 is -05:00.

// The station's own, summer time included.
int GetLocalUTCOffset();
// The one in force when the station's clock showed, or will show, this time.
int GetLocalUTCOffset(TDateTime local);
// What the station's clock showed at a moment in UTC. The database's time stamps are such times.
TDateTime LocalTimeFromUTC(TDateTime utc);
TDateTime GetNowInUTCOffset(int utc_offset);

// What comes out less than a second before midnight is midnight: old stored times are not exact.
TDateTime ConvertTimeFromUTC(int utc_offset, TDateTime value);
TDateTime ConvertTimeToUTC(int utc_offset, TDateTime value);
// A time of zone A as the clock of zone B shows it.
TDateTime CovertTimeFromZONEAtoZONEB(int utc_offset_a, int utc_offset_b, TDateTime value);

}  // namespace station
