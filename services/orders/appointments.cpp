/*
 * Books rooms for studies and tells whether a room or a patient is taken. Book locks the room's
 * row, checks the authorized days and overlapping appointments, replaces the study's earlier
 * appointment, and then writes history and audit. The lock has to come first, since otherwise two
 * bookings could both find the room free. IsOccupied and FindAppointment take no such lock, so
 * their answer may have changed by the time of a booking.
 */
#include "services/orders/appointments.h"

#include <fmt/format.h>

#include <cassert>

#include "data/access/or_null.h"
#include "foundation/dates.h"
#include "host/exceptions.h"
#include "services/base/audit.h"
#include "services/base/rows.h"

namespace station {
namespace {

// Goes into the appointment and into its line of history, so both show the same state.
constexpr int kScheduled = 102;

void CheckAuthorization(DbClient& db, const Appointment& wanted) {
  OpenQuery dates(db, {"SELECT AUTHORIZATIONSTARTDATE, AUTHORIZATIONENDDATE FROM PATIENTSTUDY"
                       " WHERE INTERNALSTUDYID = ?",
                       wanted.study});
  dates.Fetch();
  // Forms may have sent the time of day, too.
  const int first = DayNumber(dates[0].AsDateTime()), last = DayNumber(dates[1].AsDateTime());
  const bool is_early = !dates[0].IsNull() && wanted.start < first;
  // The last day counts in full, and a NULL date sets no limit. If it is day 45000, a start at
  // 45000.75 passes and one at 45001.0 is late.
  const bool is_late = !dates[1].IsNull() && wanted.start >= last + 1;
  if (is_early || is_late) {
    throw EZRAppointmentAuthorizationConflict(
        fmt::format("{} - {}", ZRDateTimeToStr(first), ZRDateTimeToStr(last)));
  }
}

}  // namespace

void Book(DbClient& db, const Appointment& wanted) {
  RequireChangeScope(db);
  assert(wanted.study > 0 && wanted.start < wanted.finish);
  // Other bookings of the room wait here, and then see this appointment.
  const auto room = Value<std::string>(db, {"SELECT COALESCE(RESOURCENAME, '') FROM RESOURCES"
                                            " WHERE INTERNALRESOURCEID = ? WITH LOCK",
                                            wanted.resource});
  // COALESCE gives a room without a name an empty text, so a missing value can only mean that no
  // row has this key.
  if (!room) throw EZRParamInvalidException("There is no such room.");
  CheckAuthorization(db, wanted);
  {
    // The block closes the query before the appointments are changed below.
    OpenQuery taken(db, {"SELECT * FROM GET_OVERLAPPING_APPOINTMENT(?, ?, ?, ?)", wanted.study,
                         wanted.resource, wanted.start, wanted.finish});
    if (taken.Fetch()) {
      throw EZRScheduleConflictException(fmt::format(
          "There is another appointment: {}, {} at {}", taken["FACILITYNAME"].AsString(),
          taken["RESOURCENAME"].AsString(), ZRDateTimeToStr(taken["STARTTIME"].AsDateTime())));
    }
  }
  // Waits until the checks have passed, so a refused booking leaves the earlier appointment as it
  // was. Deleting by study also means that a study has one appointment at a time.
  Execute(db, {"DELETE FROM APPOINTMENTS WHERE INTERNALSTUDYID = ?", wanted.study});
  Execute(db,
          {"INSERT INTO APPOINTMENTS (RESOURCEID, INTERNALSTUDYID, STARTTIME, FINISHTIME,"
           " APPOINTMENTSTATE, LASTUPDATEUSERID) VALUES (?, ?, ?, ?, ?, ?)",
           wanted.resource, wanted.study, wanted.start, wanted.finish, kScheduled, wanted.user_id});
  LogAppointment(db, wanted, *room);
  AuditStudy(db, wanted.study, wanted.user_name, "APPOINTMENT BOOKED", "APPOINTMENT");
}

// Called by Book with a room and times, and for orders without them; those go to the procedure as
// NULL. The state is kScheduled in both cases.
void LogAppointment(DbClient& db, const Appointment& appointment, const std::string& room) {
  Call(db, "LOG_STUDY_APPOINTMENT_HISTORY",
       {{"STARTTIME", OrNull(appointment.start)},
        {"FINISHTIME", OrNull(appointment.finish)},
        {"RESOURCENAME", OrNull(room)},
        {"INTERNALSTUDYID", appointment.study},
        {"APPOINTMENTSTATE", kScheduled},
        {"UPDATEUSERNAME", appointment.user_name},
        {"BLOCKEDREASON", DbValue()}});
}

bool IsOccupied(DbClient& db, int resource, TDateTime start, TDateTime end) {
  // Both comparisons include the ends. When asked about 10:00 to 11:00, an appointment from 9:00
  // to 10:00 makes the room occupied, since 9:00 <= 11:00 and 10:00 >= 10:00.
  return Value<int>(db, {"SELECT FIRST 1 1 FROM APPOINTMENTS"
                         " WHERE RESOURCEID = ? AND STARTTIME <= ? AND FINISHTIME >= ?"
                         " AND KEEPS_ROOM(INTERNALSTUDYID, STARTTIME)",
                         resource, end, start})
      .has_value();
}

std::optional<TakenRoom> FindAppointment(DbClient& db, int patient, TDateTime start, int study_type,
                                         TDateTime end) {
  // No room is passed because the question is about the patient. An `end` of 0 is passed as an
  // unknown finish.
  const Call conflict(db, "CHECK_CONFLICT_APPOINTMENT",
                      {{"STARTTIME", start},
                       {"RESOURCEID", nullptr},
                       {"STUDYTYPEID", study_type},
                       {"PATIENTID", patient},
                       {"FINISHTIME", OrNull(end)}});
  TakenRoom room{conflict["CONFLICTFACILITYNAME"].AsString(),
                 conflict["CONFLICTRESOURCENAME"].AsString()};
  // The procedure reports no conflict by leaving both names empty. One of them is enough to count
  // as a conflict.
  if (room.facility.empty() && room.name.empty()) return std::nullopt;
  return room;
}

// The time shown is the `start` that the caller passes, as TakenRoom holds none. In this format
// "nn" stands for the minutes, "mmm" for the month.
std::string PatientIsElsewhere(const TakenRoom& room, TDateTime start) {
  return fmt::format(
      "This patient has already been scheduled at : {}, {} at {}. Do you want to create an"
      " unscheduled order?",
      room.facility, room.name, FormatDateTime("dd/mmm/yyyy hh:nn:ss", start));
}

}  // namespace station
