#pragma once

#include <optional>
#include <string>

#include "database/connection/db_statement.h"
#include "foundation/dates.h"

namespace station {

// Appointments: a room takes one patient at a time. Studies that were cancelled, or made before,
// don't keep theirs.

struct Appointment {
  int study = 0;
  int resource = 0;
  TDateTime start = 0;
  TDateTime finish = 0;
  int user_id = 0;
  std::string user_name;
};

// Books the room for the study, in place of its earlier appointment. Throws
// EZRScheduleConflictException when the room is taken or the patient is elsewhere at that time, and
// EZRAppointmentAuthorizationConflict outside the days that the patient's insurer has authorized.
// Call it in a ChangeScope, after LockPatients and LockStudies: until that ends, nobody else can
// book the room.
void Book(DbClient& db, const Appointment& appointment);

// Adds a line to the study's history of appointments. An order has neither room nor time.
void LogAppointment(DbClient& db, const Appointment& appointment, const std::string& room = {});

// Whether the room is taken at some moment from `start` to `end`.
bool IsOccupied(DbClient& db, int resource, TDateTime start, TDateTime end);

// The patient's own appointment during a study of this type that would begin at `start`, and last
// until `end` if that is known.
struct TakenRoom {
  std::string facility;
  std::string name;
};
std::optional<TakenRoom> FindAppointment(DbClient& db, int patient, TDateTime start, int study_type,
                                         TDateTime end = 0);
// Tells the user about it, and asks whether to place the order without a room.
std::string PatientIsElsewhere(const TakenRoom& room, TDateTime start);

}  // namespace station
