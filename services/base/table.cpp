#include "services/base/table.h"

#include <fmt/format.h>

#include <map>
#include <stdexcept>

#include "foundation/dates.h"
#include "foundation/text.h"
#include "host/db/queries.h"

namespace station {
namespace {

const Member* FindMember(const RecordType& type, std::string_view name) {
  const Member* member = type.Find(name);
  if (!member) throw std::logic_error(fmt::format("{} has no {}", type.name, name));
  return member;
}

bool HasColumn(const Member& member) {
  return member.kind < ValueKind::Record;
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

RecordTable::RecordTable(const RecordType& type, const TableDefinition& definition)
    : name_(definition.name) {
  std::map<const Member*, std::string> columns;
  for (const Member& member : type.members) {
    if (HasColumn(member)) columns[&member] = ZRUpperCase(member.name);
  }
  for (const auto& [member, name] : definition.renamed) columns.at(FindMember(type, member)) = name;
  for (const std::string_view member : definition.not_saved) columns.erase(FindMember(type, member));

  std::string row;
  if (!definition.key.empty()) {
    key_ = FindMember(type, definition.key);
    row = columns.extract(key_).mapped();
  }
  std::string names;
  std::string places;
  std::string changes;
  for (const auto& [member, name] : columns) {
    const char* const separator = members_.empty() ? "" : ", ";
    members_.push_back(member);
    names += fmt::format("{}\"{}\"", separator, name);
    places += fmt::format("{}?", separator);
    changes += fmt::format("{}\"{}\" = ?", separator, name);
  }
  insert_ = fmt::format("INSERT INTO {} ({}) VALUES ({})", name_, names, places);
  if (!key_) return;

  insert_ += fmt::format(" RETURNING {}", row);
  update_ = fmt::format("UPDATE {} SET {} WHERE {} = ?", name_, changes, row);
  delete_ = fmt::format("DELETE FROM {} WHERE {} = ?", name_, row);
  if (definition.exchangeable.empty()) return;
  vacate_ = fmt::format("UPDATE {} SET {} = RIGHT(NEW_UID(), 16) WHERE {} = ?", name_,
                        columns.at(FindMember(type, definition.exchangeable)), row);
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
