#include "data/access/db_row.h"

#include <cmath>
#include <map>
#include <numeric>

#include "foundation/dates.h"
#include "foundation/text.h"
#include "platform/fold_case.h"

namespace station {

const std::shared_ptr<const RowColumns>& DbTable::Description(DbConnection& connection) const {
  std::call_once(described_, [&] {
    DbStatement query(connection, "SELECT FIRST 0 " + columns_ + " FROM " + name_);
    query.Open();
    description_ = std::make_shared<const RowColumns>(query.Columns());
    target_.table = name_;
    target_.columns.resize(description_->size());
    std::iota(target_.columns.begin(), target_.columns.end(), 0);
    for (const std::string& column : key_) {
      target_.key.push_back(ColumnIndex(*description_, column));
    }
  });
  return description_;
}

DbRow::DbRow(DbConnection& connection, const DbTable& table)
    : DataRow(table.Description(connection)), connection_(&connection), table_(&table) {}

DbRow::DbRow(DbConnection& connection, const DbTable& table, const DbStatement& row)
    : DataRow(table.Description(connection), row), connection_(&connection), table_(&table) {}

std::vector<DbRow> DbRow::List(DbConnection& connection, const DbTable& table,
                               std::string_view condition, DbParams params) {
  table.Description(connection);  // before the query: it may end a transaction of its own
  DbStatement query(connection, "SELECT " + table.columns_ + " FROM " + table.name_ + " WHERE " +
                                    std::string(condition));
  query.Open(params);
  std::vector<DbRow> rows;
  while (query.Fetch()) rows.push_back(DbRow(connection, table, query));
  return rows;
}

std::optional<DbRow> DbRow::Find(DbConnection& connection, const DbTable& table,
                                 std::string_view condition, DbParams params) {
  std::vector<DbRow> rows = List(connection, table, condition, params);
  if (rows.empty()) return std::nullopt;
  return std::move(rows.front());
}

std::vector<DbValue::Storage> DbRow::Key() const {
  std::vector<DbValue::Storage> key;
  for (const std::size_t column : table_->target_.key) key.push_back((*this)[column].Get());
  return key;
}

void DbRow::Replace(DbConnection& connection, const DbTable& table, std::string_view condition,
                    DbParams params, std::vector<DbRow> rows) {
  std::map<std::vector<DbValue::Storage>, DbRow*> missing;
  for (DbRow& row : rows) missing[row.Key()] = &row;
  for (DbRow& stored : List(connection, table, condition, params)) {
    if (const auto found = missing.find(stored.Key()); found == missing.end()) {
      stored.Delete();
    } else {
      for (std::size_t i = 0; i < stored.Columns().size(); ++i) stored.Set(i, (*found->second)[i]);
      missing.erase(found);
    }
    stored.Post();
  }
  for (const auto& [key, row] : missing) row->Post();
}

std::string DbRow::Fit(std::string_view column, std::string_view text) const {
  const DbColumn& description = Columns()[Index(column)];
  const std::string letters = ComposeLetters(text);
  return description.type == DbType::Text ? FitText(letters, description.size) : Trim(letters);
}

bool DbRow::AssignFieldValue(std::string_view column, std::string_view text) {
  const std::string value = Fit(column, text);
  if (value.empty()) return IsNull(column);
  const std::string present = AsString(column);
  if (value != present && ZRCompareText(value, present) != 0) Set(column, value);
  return true;
}

void DbRow::AssignFieldValue(std::string_view column, int number) {
  if (IsNull(column) || AsInteger(column) != number) Set(column, number);
}

void DbRow::AssignFieldDateTime(std::string_view column, TDateTime value) {
  const TDateTime stored = AsDateTime(column);
  if (IsNull(column) || IsNewer(stored, value) || IsNewer(value, stored)) Set(column, value);
}

void DbRow::AssignFieldFloat(std::string_view column, double value, double tolerance) {
  if (IsNull(column) || std::abs(AsFloat(column) - value) > std::abs(value) * tolerance) {
    Set(column, value);
  }
}

void DbRow::Post() {
  if (State() == RowState::Unchanged) return;
  DbStatement statement(*connection_);
  table_->target_.Write(statement, *this);
  Accept();
}

}  // namespace station
