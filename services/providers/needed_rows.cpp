#include "services/providers/needed_rows.h"

#include "services/base/table.h"

namespace station {

bool KeepNeededRow(RecordUpdate& update) {
  if (update.row.State() != RowState::Deleted) return false;
  for (const RecordTable* table : RecordTable::All()) {
    const auto& uses = table->Definition().uses;
    if (uses.empty() || table->Name().Text() != update.table) continue;
    const int key = update.row.AsInteger(table->KeyColumn());
    if (const auto use = FirstInUse(update.db, {key}, uses)) throw EStationError(InUseBy(*use));
  }
  return false;
}

}  // namespace station
