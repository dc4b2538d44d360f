#include "services/worklist/study_dates.h"

#include <algorithm>
#include <cmath>

#include "foundation/dates.h"
#include "foundation/utc_offset.h"

namespace station {
namespace {

struct DateColumns {
  SqlName local;
  SqlName utc;
  bool has_index = false;  // of its own, in UTC
};

// In the order of TDateTimeType.
constexpr DateColumns kDateColumns[] = {
    {"STUDYDATETIME", "STUDYDATETIMEUTC"},
    {"STUDYDATETIMEREAD", "STUDYDATETIMEREADUTC", true},
    {"RECEIVEDTIMESTUDY", "RECEIVEDTIME", true},
    {"DATETIMEORDERED", "DATETIMEORDEREDUTC"},
    {"DATETIMEVERIFIED", "DATETIMEVERIFIEDUTC"},
    {"DATETIMETRANSCRIBED", "DATETIMETRANSCRIBEDUTC"},
    {"DATETIMESIGNED", "DATETIMESIGNEDUTC", true},
    {"DATETIMEADDENDUM", "DATETIMEADDENDUMUTC"},
    {"DATETIMELASTUPDATED", "DATETIMELASTUPDATEDUTC"},
};

const DateColumns& ColumnsOf(const TStudyQueryInfo& wanted) {
  const auto type = static_cast<std::size_t>(wanted.DateTimeType);
  return kDateColumns[type < std::size(kDateColumns) ? type : 0];
}

// A range of time, open where an end is not set.
struct Range {
  TDateTime start;
  TDateTime end;

  bool HasStart() const { return start > 0; }
  bool HasEnd() const { return end > 0; }

  // To the moment.
  Sql Moments(SqlName column) const {
    TSQLSubCriteria range;
    if (HasStart()) range.AddCriteria({"S.%s >= ?", column, start});
    if (HasEnd()) range.AddCriteria({"S.%s <= ?", column, end});
    return range.SQLSubCriteria();
  }

  // Whole days, which begin `shift` days after midnight.
  Sql Days(SqlName column, double shift = 0) const {
    TSQLSubCriteria range;
    if (HasStart()) range.AddCriteria({"S.%s >= ?", column, DayNumber(start) + shift});
    if (HasEnd()) range.AddCriteria({"S.%s < ?", column, DayNumber(end) + 1 + shift});
    return range.SQLSubCriteria();
  }
};

// Minutes since midnight, for an offset between two times too.
int MinutesOf(TDateTime time) {
  return static_cast<int>(std::lround((time - std::trunc(time)) * 1440));
}

// When the search was set up.
int StationOffset(const TStudyQueryInfo& wanted) {
  return MinutesOf(LocalTimeFromUTC(wanted.DateTimeUTCNow) - wanted.DateTimeUTCNow);
}

// Days as they pass for the user. Midnight may have been before a change of the clock, which is
// known to be the station's.
Sql DaysOfUser(const TStudyQueryInfo& wanted, SqlName column) {
  const Range days{wanted.DateTimeStart, wanted.DateTimeEnd};
  const int offset = MinutesOf(days.HasStart() ? days.start - wanted.DateTimeUTCStart
                                               : days.end - wanted.DateTimeUTCEnd);
  const bool is_here = offset == StationOffset(wanted);
  const auto midnight = [&](TDateTime time) {
    const TDateTime day = DayNumber(time);
    return ConvertTimeToUTC(is_here ? GetLocalUTCOffset(day) : offset, day);
  };
  TSQLSubCriteria range;
  if (days.HasStart()) range.AddCriteria({"S.%s >= ?", column, midnight(days.start)});
  if (days.HasEnd()) range.AddCriteria({"S.%s < ?", column, midnight(days.end + 1)});
  return range.SQLSubCriteria();
}

// Minutes that the study's clock is ahead of UTC now. At the station it may have been changed since
// the study was made, or will be until then.
Sql StudyOffsetNow(const TStudyQueryInfo& wanted) {
  const int here = StationOffset(wanted);
  for (int days = 30; days < 365; days += 30) {
    const int other = GetLocalUTCOffset(wanted.DateTimeUTCNow + days);
    if (other != here) return {"IIF(S.UTCOFFSET = ?, ?, S.UTCOFFSET)", other, here};
  }
  return Sql("S.UTCOFFSET");
}

// Days as they pass where the study was made. The search gives them as they are in UTC now; there
// it may be a day earlier or later.
Sql DaysAtTheStudy(const TStudyQueryInfo& wanted, SqlName column) {
  const Range days{wanted.DateTimeUTCStart, wanted.DateTimeUTCEnd};
  if (!days.HasStart() && !days.HasEnd()) return {};
  const int now = MinutesOf(wanted.DateTimeUTCNow);
  const Sql offset =
      wanted.DateTimeType == TDateTimeType::dttStudy ? Sql("S.UTCOFFSET") : StudyOffsetNow(wanted);
  TSQLSubCriteria any;
  any.AddOptionalCriteria({"%s AND S.UTCOFFSET IS NULL", days.Days(column)});
  any.AddOptionalCriteria(
      {"%s AND %s >= ? AND %s < ?", days.Days(column), offset, -now, offset, 1440 - now});
  any.AddOptionalCriteria({"%s AND %s >= ?", days.Days(column, 1), offset, 1440 - now});
  any.AddOptionalCriteria({"%s AND %s < ?", days.Days(column, -1), offset, -now});
  return any.SQLSubCriteria();
}

Sql DateRange(const TStudyQueryInfo& wanted) {
  const auto& [local, utc, _] = ColumnsOf(wanted);
  const Range in_utc{wanted.DateTimeUTCStart, wanted.DateTimeUTCEnd};
  if (wanted.TimeLevelPrecision) return in_utc.Moments(utc);
  switch (wanted.DateTimeZone) {
    case TDateTimeZone::dtzUTC:
      return in_utc.Days(utc);
    case TDateTimeZone::dtzLocal:
      return DaysOfUser(wanted, utc);
    default:
      return DaysAtTheStudy(wanted, local);
  }
}

Sql OrWithoutDate(const Sql& condition, SqlName column) {
  return {"(%s) OR (S.%s IS NULL)", condition, column};
}

Sql TimeOfDay(const TStudyQueryInfo& wanted, SqlName column) {
  const auto second = [](TDateTime time) { return std::floor(GetTimeOfDay(time) * 86400 + 0.001); };
  const bool across_midnight = second(wanted.TimeStart) >= second(wanted.TimeEnd) ||
                               (wanted.TimeEnd > 1 && wanted.TimeStart < 1);
  const Sql time("CAST(S.%s AS TIME)", column);
  const TDateTime start = second(wanted.TimeStart) / 86400;
  // Until 17:59 is to the end of that minute, since others go on at 18:00. In UTC it may be 12:29.
  const double last_minute = std::floor(second(wanted.TimeEnd) / 60);
  const bool others_go_on = std::fmod(last_minute, 15) == 14;
  const TDateTime end = (others_go_on ? last_minute * 60 + 59.999 : second(wanted.TimeEnd)) / 86400;
  const Sql condition = !across_midnight ? Sql("%s >= ? AND %s <= ?", time, start, time, end)
                        : others_go_on   ? Sql("%s >= ? OR %s <= ?", time, start, time, end)
                                         : Sql("%s >= ? OR %s < ?", time, start, time, end);
  return wanted.IncludeNullDateTime ? OrWithoutDate(condition, column) : condition;
}

}  // namespace

SqlName StudyDateColumn(const TStudyQueryInfo& wanted) {
  const DateColumns& columns = ColumnsOf(wanted);
  return wanted.DateTimeZone == TDateTimeZone::dtzStudy ? columns.local : columns.utc;
}

Sql StudyDateCriteria(const TStudyQueryInfo& wanted) {
  const auto& [local, utc, has_index] = ColumnsOf(wanted);
  const Range local_days{wanted.DateTimeStart, wanted.DateTimeEnd};

  // Without a range of days back from today, which is also there in UTC, the search names days of
  // the study itself.
  const bool fixed =
      wanted.DateRangeValue == -1 || (wanted.DateTimeUTCStart <= 0 && wanted.DateTimeUTCEnd <= 0);
  if (fixed && (local_days.HasStart() || local_days.HasEnd())) {
    const Sql days = local_days.Days(local);
    if (!local_days.HasStart() || !local_days.HasEnd()) return OrWithoutDate(days, local);
    if (!has_index) return days;
    // No clock is a day away from UTC.
    const Range nearby{local_days.start - 1, local_days.end + 1};
    return {"%s AND %s", days, nearby.Days(utc)};
  }

  TSQLSubCriteria criteria;
  Sql range = fixed ? Sql() : DateRange(wanted);
  if (wanted.IncludeNullDateTime && !range.empty()) {
    const bool in_user_time = wanted.DateTimeZone == TDateTimeZone::dtzLocal;
    range = OrWithoutDate(range, in_user_time ? StudyDateColumn(wanted) : local);
  }
  criteria.AddCriteria(range);
  if (std::abs(wanted.TimeStart - wanted.TimeEnd) >= 1e-6) {
    criteria.AddCriteria(TimeOfDay(wanted, StudyDateColumn(wanted)));
  }
  return criteria.SQLSubCriteria();
}

}  // namespace station
