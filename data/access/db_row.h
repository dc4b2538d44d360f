#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/access/row_target.h"
#include "foundation/dates.h"

namespace station {

// A table whose rows are read, changed and written back as DbRow.
class DbTable {
 public:
  // `key`: the columns that tell its rows apart; `columns`: those that are used, as SQL lists them,
  // key included.
  DbTable(std::string name, std::vector<std::string> key, std::string columns)
      : name_(std::move(name)), key_(std::move(key)), columns_(std::move(columns)) {}

 private:
  friend class DbRow;

  // Types and sizes of the columns, asked from the database once.
  const std::shared_ptr<const RowColumns>& Description(DbConnection& connection) const;

  std::string name_;
  std::vector<std::string> key_;
  std::string columns_;
  mutable std::once_flag described_;
  mutable std::shared_ptr<const RowColumns> description_;
  mutable RowTarget target_;
};

// A row that is stored or will be. Only values that differ count as changes, and only changes are
// written.
//
//   std::optional<DbRow> series = DbRow::Find(connection, kSeries, "SERIESINSTANCEUID = :UID",
//                                             {{"UID", uid}});
//   if (!series) series.emplace(connection, kSeries);
//   series->AssignFieldValue("MODALITY", modality);
//   series->Post();
class DbRow : public DataRow {
 public:
  DbRow(DbConnection& connection, const DbTable& table);  // a new one

  static std::optional<DbRow> Find(DbConnection& connection, const DbTable& table,
                                   std::string_view condition, DbParams params);
  static std::vector<DbRow> List(DbConnection& connection, const DbTable& table,
                                 std::string_view condition, DbParams params);

  // Makes these rows the only ones that the condition finds: writes what differs and deletes the
  // others. Of rows with the same key the last counts.
  static void Replace(DbConnection& connection, const DbTable& table, std::string_view condition,
                      DbParams params, std::vector<DbRow> rows);

  // FitText for the column.
  std::string Fit(std::string_view column, std::string_view text) const;

  // Writes what fits of the text, unless it differs in case only. False, without effect, when an
  // empty text would replace a value.
  bool AssignFieldValue(std::string_view column, std::string_view text);
  void AssignFieldValue(std::string_view column, int number);
  // Writes what differs by more than a second.
  void AssignFieldDateTime(std::string_view column, TDateTime value);
  // Writes what differs by more than this part of the value.
  void AssignFieldFloat(std::string_view column, double value, double tolerance = 0.01);

  // Inserts the row or updates its changed columns, then has all values as the database's triggers
  // left them. Throws FirebirdError; ERowNotFound when somebody has deleted the row.
  void Post();

 private:
  DbRow(DbConnection& connection, const DbTable& table, const DbStatement& row);

  std::vector<DbValue::Storage> Key() const;

  DbConnection* connection_;
  const DbTable* table_;
};

}  // namespace station
