#include "services/clinical/patient_details.h"

#include <deque>
#include <optional>
#include <unordered_set>

#include "platform/lock.h"
#include "services/base/details.h"

namespace station {
namespace {

using Keys = std::unordered_set<std::int32_t>;

struct SeenList {
  std::string session;
  const RecordTable* table;
  int patient;
  Keys keys;
};

Mutex remembering;
std::deque<SeenList> latest_lists GUARDED_BY(remembering);
constexpr std::size_t kMostLists = 1000;

SeenList* Find(const std::string& session, const RecordTable& table, int patient)
    REQUIRES(remembering) {
  const auto found = std::ranges::find_if(latest_lists, [&](const SeenList& list) {
    return list.patient == patient && list.table == &table && list.session == session;
  });
  return found == latest_lists.end() ? nullptr : &*found;
}

std::optional<Keys> SeenKeys(const std::string& session, const RecordTable& table, int patient) {
  const MutexLock lock(remembering);
  const SeenList* const list = Find(session, table, patient);
  return list ? std::optional(list->keys) : std::nullopt;
}

}  // namespace

void NoteList(const std::string& session, const RecordTable& table, int internal_patient_id,
              const RecordList& records) {
  const MutexLock lock(remembering);
  SeenList* list = Find(session, table, internal_patient_id);
  if (!list) {
    if (latest_lists.size() == kMostLists) latest_lists.pop_front();
    list = &latest_lists.emplace_back(SeenList{session, &table, internal_patient_id, {}});
  }
  for (const RecordPointer& record : records.Elements()) {
    list->keys.insert(table.Key(*record.Get()));
  }
}

void ReplaceOfPatient(DbClient& db, const std::string& session, const RecordTable& table,
                      int internal_patient_id, RecordList& records) {
  RequireChangeScope(db);
  KeepPatient(db, internal_patient_id);
  const std::optional<Keys> seen = SeenKeys(session, table, internal_patient_id);
  ReplaceRecords(db, table, "INTERNALPATIENTID", internal_patient_id, records, {"1 = 1"},
                 seen ? &*seen : nullptr);
  if (seen) NoteList(session, table, internal_patient_id, records);
}

void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session) {
  Execute(db, {"UPDATE PATIENTMODULE SET LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
               " WHERE INTERNALPATIENTID = ?",
               user_name, session, internal_patient_id});
}

}  // namespace station
