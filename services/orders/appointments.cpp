#include "services/orders/appointments.h"

#include <fmt/format.h>

#include <cmath>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "host/exceptions.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr int kScheduled = 102;

// What keeps the room or the patient from being there.
constexpr const char* kOverlapSql = R"(
    SELECT FIRST 1 R.RESOURCENAME, F.FACILITYNAME, A.STARTTIME
      FROM APPOINTMENTS A
      JOIN RESOURCES R ON R.INTERNALRESOURCEID = A.RESOURCEID
      LEFT JOIN FACILITIES F ON F.INTERNALFACILITYID = R.INTERNALFACILITYID
      LEFT JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = A.INTERNALSTUDYID
     WHERE (A.RESOURCEID = ? OR A.INTERNALSTUDYID IN (
              SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE INTERNALPATIENTID = ?))
       AND A.STARTTIME < ? AND A.FINISHTIME > ?
       AND A.INTERNALSTUDYID IS DISTINCT FROM ? AND S.STATUSORDER IS DISTINCT FROM ?
     ORDER BY A.STARTTIME)";

void CheckAuthorization(DbClient& db, const Appointment& wanted) {
  OpenQuery dates(db, {"SELECT AUTHORIZATIONSTARTDATE, AUTHORIZATIONENDDATE FROM PATIENTSTUDY"
                       " WHERE INTERNALSTUDYID = ?",
                       wanted.study});
  dates.Fetch();
  const bool is_early = !dates[0].IsNull() && wanted.start < std::floor(dates[0].AsDateTime());
  const bool is_late = !dates[1].IsNull() && wanted.start >= std::floor(dates[1].AsDateTime()) + 1;
  if (is_early || is_late) {
    throw EZRAppointmentAuthorizationConflict(fmt::format(
        "{} - {}", ZRDateTimeToStr(dates[0].AsDateTime()), ZRDateTimeToStr(dates[1].AsDateTime())));
  }
}

}  // namespace

void Book(DbClient& db, const Appointment& wanted) {
  // Whoever comes second waits at the room, and then sees the first one's appointment.
  const bool has_room =
      Value<int>(db, {"SELECT INTERNALRESOURCEID FROM RESOURCES WHERE INTERNALRESOURCEID = ?"
                      " WITH LOCK",
                      wanted.resource})
          .has_value();
  if (!has_room) throw EZRParamInvalidException("There is no such room.");
  const auto patient = Value<int>(
      db, {"SELECT INTERNALPATIENTID FROM PATIENTSTUDY WHERE INTERNALSTUDYID = ?", wanted.study});
  if (!patient) throw EExceptionMsg("The study has been deleted or merged.");
  Value<int>(db, {"SELECT INTERNALPATIENTID FROM PATIENTMODULE WHERE INTERNALPATIENTID = ?"
                  " WITH LOCK",
                  *patient});
  CheckAuthorization(db, wanted);
  {
    const int cancelled = Configuration().System().CancelledStatusValue.GetValue();
    OpenQuery taken(db, BoundSql{kOverlapSql,
                                 {wanted.resource, *patient, wanted.finish, wanted.start,
                                  wanted.study, cancelled}});
    if (taken.Fetch()) {
      throw EZRScheduleConflictException(fmt::format(
          "{}, {} at {}", taken["FACILITYNAME"].AsString(), taken["RESOURCENAME"].AsString(),
          ZRDateTimeToStr(taken["STARTTIME"].AsDateTime())));
    }
  }
  Execute(db, {"DELETE FROM APPOINTMENTS WHERE INTERNALSTUDYID = ?", wanted.study});
  Execute(db,
          {"INSERT INTO APPOINTMENTS (RESOURCEID, INTERNALSTUDYID, STARTTIME, FINISHTIME,"
           " APPOINTMENTSTATE, LASTUPDATEUSERID) VALUES (?, ?, ?, ?, ?, ?)",
           wanted.resource, wanted.study, wanted.start, wanted.finish, kScheduled, wanted.user_id});
  Execute(db,
          {"INSERT INTO APPOINTMENTLOG (INTERNALSTUDYID, RESOURCENAME, APPOINTMENTSTATE,"
           " STARTTIME, FINISHTIME, ACCESSTIME, UPDATEUSERNAME)"
           " SELECT ?, RESOURCENAME, ?, ?, ?, CAST('NOW' AS TIMESTAMP),"
           " (SELECT USERNAME FROM USERLIST WHERE USERID = ?)"
           " FROM RESOURCES WHERE INTERNALRESOURCEID = ?",
           wanted.study, kScheduled, wanted.start, wanted.finish, wanted.user_id, wanted.resource});
}

}  // namespace station
