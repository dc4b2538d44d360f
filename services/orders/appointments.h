#pragma once

#include "database/connection/db_statement.h"
#include "foundation/dates.h"

namespace station {

// The rooms in which studies are made, each for one patient at a time.

struct Appointment {
  int study;
  int resource;
  TDateTime start;
  TDateTime finish;
  int user_id;
};

// Books the room for the study, in place of its earlier appointment. Throws
// EZRScheduleConflictException when the room is taken or the patient is elsewhere at that time,
// EZRAppointmentAuthorizationConflict outside the days for which his insurer has authorized the
// study. Part of a larger change, and its last step: others who book the room wait for its end.
void Book(DbClient& db, const Appointment& appointment);

}  // namespace station
