#include "services/providers/needed_rows.h"

#include "services/base/table.h"

namespace station {

void CheckUnused(DbClient& db, const std::string& table, int key) {
  for (const RecordTable* known : RecordTable::All()) {
    const auto& uses = known->Definition().uses;
    if (uses.empty() || known->Name().Text() != table) continue;
    if (const auto use = FirstInUse(db, {key}, uses)) throw EStationError(InUseBy(*use));
  }
}

bool KeepNeededRow(RecordUpdate& update) {
  const DataRow& row = update.row;
  if (row.State() == RowState::Inserted) return false;
  for (const RecordTable* table : RecordTable::All()) {
    if (table->Definition().uses.empty() || table->Name().Text() != update.table) continue;
    const std::size_t key = row.Index(table->KeyColumn());
    if (row.State() == RowState::Deleted || row.IsModified(key)) {
      const auto* stored = std::get_if<std::int64_t>(&row.OldValue(key).Get());
      CheckUnused(update.db, update.table, stored ? static_cast<int>(*stored) : 0);
    }
    break;
  }
  return false;
}

}  // namespace station
