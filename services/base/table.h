#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "host/db/db_statement.h"
#include "platform/rpc/record_type.h"

namespace station {

// Where the members of a record are saved: each in the column of its name, but for the exceptions
// given here. Nested records and lists have tables of their own.
struct TableDefinition {
  struct Column {
    std::string_view member;
    std::string_view name;
  };

  std::string_view name;
  // Where the database numbers the rows: the member with that number. It is negative in records that
  // are not stored yet.
  std::string_view key = {};
  // The member with a unique value that rows may exchange in one go.
  std::string_view exchangeable = {};
  std::vector<Column> renamed = {};
  std::vector<std::string_view> not_saved = {};
};

// The table behind a kind of record, for records of a type known at run time only.
class RecordTable {
 public:
  // Throws std::logic_error when the definition names a member that the record doesn't have.
  RecordTable(const RecordType& type, const TableDefinition& definition);

  const std::string& Name() const { return name_; }
  std::int32_t Key(const Record& record) const;
  void SetKey(Record& record, std::int32_t key) const;

  // Answers the key that the new row got; 0 in a table without one.
  std::int32_t Insert(DbClient& db, const Record& record) const;
  // False when the row is gone.
  bool Update(DbClient& db, const Record& record) const;
  void Delete(DbClient& db, std::int32_t key) const;
  // Gives the record's row another unique value in place of the exchangeable one, which is then free
  // for other rows.
  void Vacate(DbClient& db, const Record& record) const;

 private:
  std::vector<DbValue> Values(const Record& record) const;

  std::string name_;
  const Member* key_ = nullptr;
  std::vector<const Member*> members_;  // all others that are saved
  std::string insert_;
  std::string update_;
  std::string delete_;
  std::string vacate_;  // empty when nothing is exchangeable
};

// How one kind of record is saved. Texts lose the blanks around them; an empty text and a missing
// date are saved as null.
//
//   const Table<TZRPriorityInfo> kPriorities{
//       {.name = "PRIORITY", .key = "PriorityID", .exchangeable = "PriorityName"}};
template <std::derived_from<Record> R>
class Table : public RecordTable {
 public:
  explicit Table(const TableDefinition& definition) : RecordTable(R::Type, definition) {}

  std::int32_t Insert(DbClient& db, const R& record) const {
    return RecordTable::Insert(db, record);
  }
};

}  // namespace station
