#pragma once

#include <string>

#include "services/base/missing_dates.h"
#include "services/base/table.h"
#include "services/records/record_access.h"

namespace station {

// What a table has of a patient: nothing for a user who may not see him. Missing dates are 0.
template <class R>
List<R> ReadOfPatient(DbClient& db, const Table<R>& table, int user_id, int internal_patient_id,
                      const Sql& order = {}) {
  return ZeroMissingDates(ReadAll(
      db, table,
      {"WHERE T.INTERNALPATIENTID = ? %s", KeyIfVisible(db, user_id, internal_patient_id), order}));
}

// Tells those who have the patient open who has changed something of him. Throws
// EZRParamInvalidException when he isn't there.
void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session);

}  // namespace station
