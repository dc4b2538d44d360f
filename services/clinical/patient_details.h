#pragma once

#include <algorithm>
#include <cstdint>
#include <set>
#include <string>

#include "services/base/table.h"
#include "services/records/record_access.h"

namespace station {

// Returns what a table has of a patient, as it was entered unless `order` says otherwise; nothing
// for users who may not see the patient.
template <class R>
List<R> ReadOfPatient(DbClient& db, const Table<R>& table, int user_id, int internal_patient_id,
                      const Sql& order = {}) {
  List<R> records = ReadAll(
      db, table,
      {"WHERE T.INTERNALPATIENTID = ? %s", KeyIfVisible(db, user_id, internal_patient_id), order});
  // With two releases of a system of codes in its table, a record comes with the name of each.
  std::set<std::int32_t> keys;
  std::erase_if(records.Elements(), [&](const RecordPointer& record) {
    return !keys.insert(table.Key(*record.Get())).second;
  });
  if (order.empty()) {  // the database puts new rows where deleted ones were
    std::ranges::stable_sort(records.Elements(), {},
                             [&](const RecordPointer& record) { return table.Key(*record.Get()); });
  }
  return records;
}

// Remembers that the session's user sees these records of a patient.
void NoteList(const std::string& session, const RecordTable& table, int internal_patient_id,
              const RecordList& records);
// After a save, for a form that stays open.
void NoteSentList(const std::string& session, const RecordTable& table, int internal_patient_id);

// What stands if two users have changed the same record.
enum class Newer {
  Members,  // what either of them has changed of it
  Record    // all of the later one, where single members mean nothing without the others
};

// Gives a list that comes back from a form what others have changed or deleted since the session's
// user saw it. `stored` are all of the patient's records, as forms show them.
void TakeOthersChanges(const std::string& session, const RecordTable& table,
                       int internal_patient_id, const RecordList& stored, Newer newer,
                       RecordList& records);

// Replaces all that a table has of a patient, but for records that have come since the session's
// user saw the list. Callers hold the patient (KeepPatient) from before they read what is stored.
void ReplaceOfPatient(DbClient& db, const std::string& session, const RecordTable& table,
                      int internal_patient_id, RecordList& records);

// Tells users who have the patient open that somebody has changed a record of the patient.
void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session);

}  // namespace station
