#include "services/base/table.h"

#include <fmt/format.h>

#include <stdexcept>

#include "foundation/dates.h"
#include "foundation/text.h"
#include "host/db/queries.h"

namespace station {
namespace {

const Member* FindMember(const RecordType& type, const TableColumn& column) {
  const Member* member = type.Find(column.member);
  if (!member) throw std::logic_error(fmt::format("{} has no {}", type.name, column.member));
  return member;
}

template <class T>
const T& In(const Record& record, const Member& member) {
  return *static_cast<const T*>(member.In(&record));
}

DbValue StoredText(const std::string& text) {
  std::string stored = Trim(ReplaceNullChars(text, ' '));
  return stored.empty() ? DbValue() : DbValue(std::move(stored));
}

DbValue StoredDate(TDateTime date) {
  return date > kNoDate ? DbValue(date) : DbValue();
}

DbValue StoredValue(const Record& record, const Member& member) {
  switch (member.kind) {
    case ValueKind::Integer:
      return In<std::int32_t>(record, member);
    case ValueKind::Boolean:
      return In<bool>(record, member);
    case ValueKind::Double:
      return In<double>(record, member);
    case ValueKind::DateTime:
      return StoredDate(In<TDateTime>(record, member));
    case ValueKind::Text:
      return StoredText(In<std::string>(record, member));
    default:
      throw std::logic_error(fmt::format("{} can't be saved in a column", member.name));
  }
}

}  // namespace

RecordTable::RecordTable(const RecordType& type, const TableDefinition& definition) {
  std::string names;
  std::string places;
  std::string changes;
  for (const TableColumn& column : definition.columns) {
    const char* const separator = members_.empty() ? "" : ", ";
    members_.push_back(FindMember(type, column));
    names += fmt::format("{}{}", separator, column.name);
    places += fmt::format("{}?", separator);
    changes += fmt::format("{}{} = ?", separator, column.name);
  }
  insert_ = fmt::format("INSERT INTO {} ({}) VALUES ({})", definition.name, names, places);
  if (!definition.key) return;

  key_ = FindMember(type, *definition.key);
  const std::string row = fmt::format(" WHERE {} = ?", definition.key->name);
  insert_ += fmt::format(" RETURNING {}", definition.key->name);
  update_ = fmt::format("UPDATE {} SET {}{}", definition.name, changes, row);
  delete_ = fmt::format("DELETE FROM {}{}", definition.name, row);
  if (definition.exchangeable.empty()) return;
  vacate_ = fmt::format("UPDATE {} SET {} = RIGHT(NEW_UID(), 16){}", definition.name,
                        definition.exchangeable, row);
}

std::int32_t RecordTable::Key(const Record& record) const {
  return In<std::int32_t>(record, *key_);
}

void RecordTable::SetKey(Record& record, std::int32_t key) const {
  *static_cast<std::int32_t*>(key_->In(&record)) = key;
}

std::vector<DbValue> RecordTable::Values(const Record& record) const {
  std::vector<DbValue> values;
  values.reserve(members_.size() + 1);
  for (const Member* member : members_) values.push_back(StoredValue(record, *member));
  return values;
}

std::int32_t RecordTable::Insert(DbClient& db, const Record& record) const {
  TZRADOCommand insert(&db);
  insert.Execute(BoundSql{insert_, Values(record)});
  return key_ ? insert[0].AsInteger() : 0;
}

bool RecordTable::Update(DbClient& db, const Record& record) const {
  BoundSql update{update_, Values(record)};
  update.values.push_back(Key(record));
  return TZRADOCommand(&db).Execute(update) > 0;
}

void RecordTable::Delete(DbClient& db, std::int32_t key) const {
  TZRADOCommand(&db).Execute(BoundSql{delete_, {key}});
}

void RecordTable::Vacate(DbClient& db, const Record& record) const {
  if (!vacate_.empty()) TZRADOCommand(&db).Execute(BoundSql{vacate_, {Key(record)}});
}

}  // namespace station
