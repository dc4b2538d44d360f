#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "host/db/db_statement.h"
#include "platform/rpc/record_type.h"

namespace station {

// A column, and the member of the record that it is saved from: the one of the same name unless
// another is given.
struct TableColumn {
  TableColumn(const char* name) : name(name), member(name) {}
  TableColumn(const char* name, const char* member) : name(name), member(member) {}

  std::string_view name;
  std::string_view member;
};

struct TableDefinition {
  std::string_view name;
  // Where the database numbers the rows: the column of that number. Records that are not stored yet
  // have a negative one.
  std::optional<TableColumn> key = {};
  std::vector<TableColumn> columns;  // the others
  // A unique column whose values rows may exchange in one go.
  std::string_view exchangeable = {};
};

// The table behind a kind of record, for records of a type known at run time only.
class RecordTable {
 public:
  // Throws std::logic_error for a column that the record has no member for.
  RecordTable(const RecordType& type, const TableDefinition& definition);

  std::int32_t Key(const Record& record) const;
  void SetKey(Record& record, std::int32_t key) const;

  // Answers the key that the new row got; 0 in a table without numbers.
  std::int32_t Insert(DbClient& db, const Record& record) const;
  // False when the row is gone.
  bool Update(DbClient& db, const Record& record) const;
  void Delete(DbClient& db, std::int32_t key) const;
  // Gives the row of the record a value in the exchangeable column that no other row has, so that
  // its own is free for them.
  void Vacate(DbClient& db, const Record& record) const;

 private:
  std::vector<DbValue> Values(const Record& record) const;

  const Member* key_ = nullptr;
  std::vector<const Member*> members_;  // of the columns
  std::string insert_;
  std::string update_;
  std::string delete_;
  std::string vacate_;  // empty without an exchangeable column
};

// How one kind of record is saved. Texts lose the blanks around them; an empty text and a missing
// date are saved as null.
//
//   const Table<TZRPriorityInfo> kPriorities{
//       {.name = "PRIORITY", .key = "PRIORITYID", .columns = {"PRIORITYNAME", "PRIORITYVALUE"}}};
template <std::derived_from<Record> R>
class Table : public RecordTable {
 public:
  explicit Table(const TableDefinition& definition) : RecordTable(R::Type, definition) {}

  std::int32_t Insert(DbClient& db, const R& record) const {
    return RecordTable::Insert(db, record);
  }
};

}  // namespace station
