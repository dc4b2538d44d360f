#pragma once

#include <string>

#include "services/base/details.h"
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

// Makes the records all that the table has of a patient. Where several do so at once, the last
// one's stay. Throws EExceptionMsg when the patient isn't there.
template <class R>
void ReplaceOfPatient(DbClient& db, const Table<R>& table, int internal_patient_id,
                      List<R>& records) {
  KeepPatient(db, internal_patient_id);
  Replace(db, table, "INTERNALPATIENTID", internal_patient_id, records);
}

// Tells those who have the patient open who has changed something of him.
void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session);

}  // namespace station
