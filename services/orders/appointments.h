#pragma once

#include <optional>
#include <string>

#include "database/connection/db_statement.h"
#include "foundation/dates.h"

namespace station {

// The rooms in which studies are made, each for one patient at a time. Cancelled studies keep none.

struct Appointment {
  int study = 0;
  int resource = 0;
  TDateTime start = 0;
  TDateTime finish = 0;
  int user_id = 0;
  std::string user_name;
};

// Books the room for the study, in place of its earlier appointment. Throws
// EZRScheduleConflictException when the room is taken or the patient is elsewhere at that time,
// EZRAppointmentAuthorizationConflict outside the days for which his insurer has authorized the
// study. Part of a larger change, and its last step: others who book the room wait for its end.
void Book(DbClient& db, const Appointment& appointment);

// Adds a line to the study's history of appointments; without a room and a time when it was
// ordered.
void LogAppointment(DbClient& db, const Appointment& appointment, const std::string& room = {});

// Whether somebody has the room at that moment.
bool IsOccupied(DbClient& db, int resource, TDateTime moment);

// Where a patient is already when a study of some type begins.
struct TakenRoom {
  std::string facility;
  std::string name;
};
std::optional<TakenRoom> FindAppointment(DbClient& db, int patient, TDateTime start,
                                         int study_type);
// Asks the user what to do about that.
std::string PatientIsElsewhere(const TakenRoom& room, TDateTime start);

}  // namespace station
