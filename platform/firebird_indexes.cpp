#include "platform/firebird_indexes.h"

#include <chrono>
#include <map>
#include <string>
#include <thread>
#include <vector>

namespace station {
namespace {

std::map<std::string, std::vector<std::string>> IndexesByTable(FirebirdAttachment& database) {
  std::map<std::string, std::vector<std::string>> tables;
  FirebirdTransaction transaction(database, {.read_only = true});
  FirebirdStatement indexes(transaction, R"(
      SELECT TRIM(I.RDB$RELATION_NAME), TRIM(I.RDB$INDEX_NAME)
        FROM RDB$INDICES I JOIN RDB$RELATIONS R ON R.RDB$RELATION_NAME = I.RDB$RELATION_NAME
       WHERE COALESCE(I.RDB$SYSTEM_FLAG, 0) = 0 AND COALESCE(I.RDB$INDEX_INACTIVE, 0) = 0
         AND COALESCE(R.RDB$RELATION_TYPE, 0) = 0)");  // no temporary ones
  for (indexes.Open(transaction); indexes.Fetch();) {
    tables[indexes[0].AsString()].push_back(indexes[1].AsString());
  }
  return tables;
}

// The engine wants the table's list of indexes for itself. A transaction that changes the table may
// hold that list while it waits for a row, and the one that has the row would wait for the list
// behind the engine: for minutes, since the database doesn't see it.
bool Measure(FirebirdAttachment& database, const std::string& table,
             const std::vector<std::string>& indexes) {
  try {
    FirebirdTransaction transaction(database, {.kept_table = table});
    for (const std::string& index : indexes) {
      transaction.Execute("SET STATISTICS INDEX \"" + index + "\"");
    }
    transaction.Commit();
    return true;
  } catch (const FirebirdError& failure) {
    if (!failure.IsConflict()) throw;
    return false;
  }
}

}  // namespace

bool MeasureIndexes(FirebirdAttachment& database, const std::string& unmeasured) {
  constexpr int kAttempts = 20;
  constexpr std::chrono::milliseconds kPause{100};
  auto tables = IndexesByTable(database);
  tables.erase(unmeasured);
  for (int attempt = 1;; ++attempt) {
    std::erase_if(tables,
                  [&](const auto& table) { return Measure(database, table.first, table.second); });
    if (tables.empty() || attempt == kAttempts) return tables.empty();
    std::this_thread::sleep_for(kPause);
  }
}

}  // namespace station
