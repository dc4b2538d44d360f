#include "data/access/db_row.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "foundation/text.h"

namespace station {
namespace {

double Number(const DbValue& value) {
  if (const auto* whole = std::get_if<std::int64_t>(&value.Get())) {
    return static_cast<double>(*whole);
  }
  const auto* number = std::get_if<double>(&value.Get());
  return number ? *number : 0;
}

}  // namespace

const std::vector<DbColumn>& DbTable::Columns(DbConnection& connection) const {
  std::call_once(described_, [&] {
    DbStatement query(connection, "SELECT " + columns_ + " FROM " + name_ + " WHERE 1 = 0");
    query.Open();
    description_ = query.Columns();
  });
  return description_;
}

DbRow::DbRow(DbConnection& connection, const DbTable& table)
    : connection_(&connection),
      table_(&table),
      values_(table.Columns(connection).size()),
      old_values_(values_.size()),
      changed_(values_.size()) {}

DbRow::DbRow(DbConnection& connection, const DbTable& table, const DbStatement& row)
    : DbRow(connection, table) {
  Read(row);
}

void DbRow::Read(const DbStatement& row) {
  for (std::size_t i = 0; i < values_.size(); ++i) values_[i] = row[i].AsValue();
  old_values_ = values_;
  changed_.assign(values_.size(), false);
  is_stored_ = true;
}

std::vector<DbRow> DbRow::List(DbConnection& connection, const DbTable& table,
                               std::string_view condition, DbParams params) {
  table.Columns(connection);  // before the query: it may end a transaction of its own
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

std::size_t DbRow::Index(std::string_view column) const {
  const auto found = std::ranges::find(table_->description_, column, &DbColumn::name);
  if (found == table_->description_.end()) {
    throw std::logic_error("No column " + std::string(column) + " in " + table_->name_);
  }
  return static_cast<std::size_t>(found - table_->description_.begin());
}

bool DbRow::IsModified() const {
  return std::ranges::count(changed_, true) > 0;
}

bool DbRow::IsNull(std::string_view column) const {
  const DbValue& value = values_[Index(column)];
  const auto* text = std::get_if<std::string>(&value.Get());
  return text ? text->empty() : value.IsNull();
}

std::string DbRow::AsString(std::string_view column) const {
  const auto* text = std::get_if<std::string>(&values_[Index(column)].Get());
  return text ? *text : std::string();
}

int DbRow::AsInteger(std::string_view column) const {
  return static_cast<int>(Number(values_[Index(column)]));
}

double DbRow::AsFloat(std::string_view column) const {
  return Number(values_[Index(column)]);
}

void DbRow::Set(std::string_view column, DbValue value) {
  const std::size_t index = Index(column);
  if (values_[index].Get() == value.Get()) return;
  values_[index] = std::move(value);
  changed_[index] = values_[index].Get() != old_values_[index].Get();
}

std::string DbRow::Fit(std::string_view column, std::string_view text) const {
  const DbColumn& description = table_->description_[Index(column)];
  std::string whole = Trim(text);
  if (description.type != DbType::Text) return whole;
  std::string fitted = TrimAndTruncate(whole, description.size);
  return description.size <= 3 && fitted != whole ? std::string() : fitted;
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
  constexpr double kSecond = 1.0 / 86400;
  if (IsNull(column) || std::abs(AsDateTime(column) - value) > kSecond) Set(column, value);
}

void DbRow::AssignFieldFloat(std::string_view column, double value) {
  if (IsNull(column) || std::abs(AsFloat(column) - value) > std::abs(value) / 100) {
    Set(column, value);
  }
}

void DbRow::Post() {
  if (is_stored_ && !IsModified()) return;
  BoundSql sql;
  std::string names;
  std::string places;
  for (std::size_t i = 0; i < values_.size(); ++i) {
    if (!changed_[i]) continue;
    const std::string name = '"' + table_->description_[i].name + '"';
    if (!names.empty()) names += ", ";
    names += is_stored_ ? name + " = ?" : name;
    places += places.empty() ? "?" : ", ?";
    sql.values.push_back(values_[i]);
  }
  if (is_stored_) {
    sql.text = "UPDATE " + table_->name_ + " SET " + names;
    const char* joint = " WHERE ";
    for (const std::string& column : table_->key_) {
      sql.text += joint + column + " = ?";
      sql.values.push_back(old_values_[Index(column)]);
      joint = " AND ";
    }
  } else {
    sql.text = "INSERT INTO " + table_->name_ + " (" + names + ") VALUES (" + places + ")";
  }
  sql.text += " RETURNING " + table_->columns_;

  DbStatement statement(*connection_);
  if (statement.Execute(sql) == 0) {
    throw std::runtime_error("A row of " + table_->name_ + " was deleted while it was changed");
  }
  Read(statement);
}

}  // namespace station
