#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "database/connection/db_statement.h"
#include "platform/exported.h"
#include "platform/vcl_types.h"

namespace station {

using RowColumns = std::vector<DbColumn>;

// Columns are named as the database names them, in capitals. Throws std::logic_error for any other.
VEXDRA_EXPORTED std::size_t ColumnIndex(const RowColumns& columns, std::string_view name);
// Rows that a caller's own query found may lack some.
bool HasColumn(const RowColumns& columns, std::string_view name);

// What a column can hold of a text: cut to its length. Columns of up to three characters hold
// codes, and half a code would be another one: nothing of a text that is too long for them.
std::string FitText(std::string_view text, int length);

// What is to be written of a row.
enum class RowState : std::uint8_t { Unchanged, Inserted, Modified, Deleted };

// The values of a row, and beside those that were changed the stored ones.
class VEXDRA_EXPORTED DataRow {
 public:
  explicit DataRow(std::shared_ptr<const RowColumns> columns);  // a new one
  DataRow(std::shared_ptr<const RowColumns> columns, std::vector<DbValue> stored);
  DataRow(std::shared_ptr<const RowColumns> columns, const DbStatement& row);  // as it was read

  const RowColumns& Columns() const { return *columns_; }
  std::size_t Index(std::string_view column) const { return ColumnIndex(*columns_, column); }

  RowState State() const;
  bool IsStored() const { return is_stored_; }
  bool IsModified() const;
  bool IsModified(std::size_t column) const;

  // An empty text is as good as a null, and a null reads as 0 or the empty text.
  bool IsNull(std::string_view column) const;
  std::string AsString(std::string_view column) const;
  int AsInteger(std::string_view column) const;
  double AsFloat(std::string_view column) const;
  TDateTime AsDateTime(std::string_view column) const { return AsFloat(column); }

  const DbValue& operator[](std::size_t column) const { return values_[column]; }
  const DbValue& operator[](std::string_view column) const { return values_[Index(column)]; }
  // As stored; null in a new row.
  const DbValue& OldValue(std::size_t column) const;
  const DbValue& OldValue(std::string_view column) const { return OldValue(Index(column)); }

  void Set(std::size_t column, DbValue value);
  void Set(std::string_view column, DbValue value) { Set(Index(column), std::move(value)); }
  // To be deleted, as it is stored.
  void Delete();
  // What there was to write is written.
  void Accept();
  // Back to what is stored.
  void Revert();

 private:
  std::shared_ptr<const RowColumns> columns_;
  std::vector<DbValue> values_;
  std::vector<DbValue> old_values_;  // empty until a value is changed
  bool is_stored_ = false;
  bool is_deleted_ = false;
};

// Why a row could not be written.
struct RowRefusal {
  std::size_t row;  // its place in the row set
  std::string message;
  bool key_taken = false;  // by another row
};

// Rows of one kind: what a query answers, what a client holds of it, and the changes that go back.
struct VEXDRA_EXPORTED RowSet {
  std::shared_ptr<const RowColumns> columns = std::make_shared<const RowColumns>();
  std::vector<DataRow> rows;
  std::vector<RowRefusal> refusals;

  // The changed rows, in their order.
  RowSet Changes() const;
  // Takes over what has become of Changes(): rows that were written are unchanged, with the values
  // that the database gave them, and deleted ones are gone. Refused rows stay as they are. Throws
  // std::invalid_argument for an answer to other changes.
  void Reconcile(const RowSet& changes);
};

}  // namespace station
