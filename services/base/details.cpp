#include "services/base/details.h"

#include <vector>

namespace station {
namespace {

// The keys of the master's rows.
std::unordered_set<std::int32_t> StoredKeys(DbClient& db, const RecordTable& table,
                                            const Sql& rows) {
  std::unordered_set<std::int32_t> keys;
  const BoundSql select{"SELECT " + table.KeyColumn() + " " + rows.text, rows.values};
  for (OpenQuery row(db, select); row.Fetch();) keys.insert(row[0].AsInteger());
  return keys;
}

}  // namespace

void ReplaceRecords(DbClient& db, const RecordTable& table, SqlName column, int master,
                    RecordList& records, const Sql& among,
                    const std::unordered_set<std::int32_t>* shown) {
  const Sql rows{"FROM %s WHERE %s = ? AND (%s)", table.Name(), column, master, among};
  std::erase_if(records.Elements(), [](const RecordPointer& record) { return !record.Get(); });
  const bool has_key = !table.KeyColumn().empty();

  // What goes makes room for what comes, and rows can exchange their names.
  std::unordered_set<std::int32_t> known;
  if (has_key) {
    std::unordered_set<std::int32_t> left = StoredKeys(db, table, rows);
    for (const RecordPointer& record : records.Elements()) {
      const std::int32_t key = table.Key(*record.Get());
      if (left.erase(key)) known.insert(key);
    }
    for (const std::int32_t key : left) {
      if (!shown || shown->contains(key)) table.Delete(db, key);
    }
    for (const std::int32_t key : known) table.Vacate(db, key);
  } else {
    Execute(db, {"DELETE %s", rows});
  }

  const ColumnValues its_master{{column, master}};
  for (const RecordPointer& pointer : records.Elements()) {
    Record& record = *pointer.Get();
    table.SetMember(record, column.Text(), master);
    if (has_key && known.erase(table.Key(record))) {
      table.Update(db, record, its_master);
    } else {
      const std::int32_t key = table.Insert(db, record, its_master);
      if (has_key) table.SetKey(record, key);
    }
  }
}

}  // namespace station
