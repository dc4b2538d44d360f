#include "services/clinical/patient_details.h"

#include <deque>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "platform/lock.h"
#include "services/base/details.h"
#include "services/base/same_record.h"

namespace station {
namespace {

using Keys = std::unordered_set<std::int32_t>;

struct SeenList {
  std::string session;
  const RecordTable* table;
  int patient;
  // By the keys of their rows, as the form has them. Without a record, what the form says of it is
  // saved.
  std::unordered_map<std::int32_t, RecordPointer> records;
  // By the save that is going on.
  std::vector<std::pair<std::int32_t, RecordPointer>> saved;
  Keys left_out;  // the station doesn't show them any more; perhaps only their code is gone
};

Mutex remembering;
std::deque<SeenList> latest_lists GUARDED_BY(remembering);
constexpr std::size_t kMostLists = 1000;
constexpr std::size_t kMostRecords = 10'000;

auto Find(const std::string& session, const RecordTable& table, int patient) REQUIRES(remembering) {
  return std::ranges::find_if(latest_lists, [&](const SeenList& list) {
    return list.patient == patient && list.table == &table && list.session == session;
  });
}

// Of older lists only the keys are remembered.
void ForgetOldRecords() REQUIRES(remembering) {
  std::size_t count = 0;
  for (auto list = latest_lists.rbegin(); list != latest_lists.rend(); ++list) {
    count += list->records.size();
    if (count <= kMostRecords) continue;
    for (auto& [key, record] : list->records) record = {};
  }
}

// Gives the record what is stored by now, where it is as it was shown.
void Update(Record& record, const Record& shown, const Record& stored) {
  for (const Member& member : record.type().members) {
    if (IsSameMember(record, shown, member)) CopyMember(stored, record, member);
  }
}

// Whether the form doesn't know yet what key the record has got.
bool IsNew(const RecordTable& table, std::int32_t key, const RecordPointer& record) {
  return record.Get() && table.Key(*record.Get()) != key;
}

std::optional<Keys> SeenKeys(const std::string& session, const RecordTable& table, int patient) {
  const MutexLock lock(remembering);
  const auto list = Find(session, table, patient);
  if (list == latest_lists.end()) return std::nullopt;
  Keys keys;
  for (const auto& [key, record] : list->records) {
    if (!list->left_out.contains(key)) keys.insert(key);
  }
  return keys;
}

}  // namespace

void NoteList(const std::string& session, const RecordTable& table, int internal_patient_id,
              const RecordList& records) {
  const MutexLock lock(remembering);
  SeenList latest{session, &table, internal_patient_id, {}, {}, {}};
  const auto list = Find(session, table, internal_patient_id);
  if (list != latest_lists.end()) {
    latest = std::move(*list);
    latest_lists.erase(list);
  }
  for (const RecordPointer& record : records.Elements()) {
    latest.records[table.Key(*record.Get())] = record;
  }
  // What the session has added, and others have removed, isn't shown any more. If it comes again,
  // the user has entered it once more.
  for (auto& [key, record] : latest.records) {
    if (IsNew(table, key, record)) record = {};
  }
  if (latest_lists.size() == kMostLists) latest_lists.pop_front();
  latest_lists.push_back(std::move(latest));
  ForgetOldRecords();
}

void NoteSentList(const std::string& session, const RecordTable& table, int internal_patient_id) {
  const MutexLock lock(remembering);
  const auto list = Find(session, table, internal_patient_id);
  if (list == latest_lists.end()) return;
  for (auto& [key, record] : list->records) {
    if (!list->left_out.contains(key)) record = {};
  }
  for (auto& [key, record] : list->saved) list->records[key] = std::move(record);
  list->saved.clear();
}

void TakeOthersChanges(const std::string& session, const RecordTable& table,
                       int internal_patient_id, const RecordList& stored, Newer newer,
                       RecordList& records) {
  std::unordered_map<std::int32_t, const Record*> present;
  for (const RecordPointer& record : stored.Elements()) {
    present.emplace(table.Key(*record.Get()), record.Get());
  }
  const MutexLock lock(remembering);
  const auto list = Find(session, table, internal_patient_id);
  if (list == latest_lists.end()) return;
  list->saved.clear();
  list->left_out.clear();
  Keys taken;
  std::erase_if(records.Elements(), [&](RecordPointer& record) {
    if (!record.Get()) return true;
    const RecordType& type = record.Get()->type();
    std::int32_t key = table.Key(*record.Get());
    if (!present.contains(key) || taken.contains(key)) {  // new, or a copy of another one
      const auto saved = std::ranges::find_if(list->records, [&](const auto& entry) {
        return IsNew(table, entry.first, entry.second) && !taken.contains(entry.first) &&
               IsSameRecord(*record.Get(), *entry.second.Get(), type);
      });
      if (saved != list->records.end()) key = saved->first;
    }
    list->saved.emplace_back(key, record);
    const auto shown = list->records.find(key);
    const bool is_known =
        taken.insert(key).second && shown != list->records.end() && shown->second.Get();
    if (!is_known) return false;
    const bool is_unchanged = IsSameRecord(*record.Get(), *shown->second.Get(), type);
    const auto now = present.find(key);
    if (now == present.end()) {
      if (!is_unchanged) return false;
      list->left_out.insert(key);
      list->saved.pop_back();
      return true;
    }
    if (is_unchanged || newer == Newer::Members) {
      Update(*record.Get(), *shown->second.Get(), *now->second);
    }
    return false;
  });
}

void ReplaceOfPatient(DbClient& db, const std::string& session, const RecordTable& table,
                      int internal_patient_id, RecordList& records) {
  RequireChangeScope(db);
  const std::optional<Keys> seen = SeenKeys(session, table, internal_patient_id);
  std::erase_if(records.Elements(), [](const RecordPointer& record) { return !record.Get(); });
  ReplaceRecords(db, table, "INTERNALPATIENTID", internal_patient_id, records, {"1 = 1"},
                 seen ? &*seen : nullptr);
  const MutexLock lock(remembering);
  const auto list = Find(session, table, internal_patient_id);
  if (list == latest_lists.end()) return;
  if (list->saved.size() != records.size()) list->saved.clear();
  for (std::size_t i = 0; i < records.size(); ++i) {
    const std::int32_t key = table.Key(*records.Elements()[i].Get());
    list->records.try_emplace(key);
    if (!list->saved.empty()) list->saved[i].first = key;
  }
}

void NotePatientChange(DbClient& db, int internal_patient_id, const std::string& user_name,
                       const std::string& session) {
  Execute(db, {"UPDATE PATIENTMODULE SET LASTUPDATEUSER = ?, CHANGEDBYSESSION = ?"
               " WHERE INTERNALPATIENTID = ?",
               user_name, session, internal_patient_id});
}

}  // namespace station
