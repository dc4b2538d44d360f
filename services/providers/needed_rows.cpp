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
  if (update.row.State() != RowState::Deleted) return false;
  for (const RecordTable* table : RecordTable::All()) {
    if (table->Definition().uses.empty() || table->Name().Text() != update.table) continue;
    CheckUnused(update.db, update.table, update.row.AsInteger(table->KeyColumn()));
    break;
  }
  return false;
}

}  // namespace station
