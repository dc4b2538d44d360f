#include "data/access/sql.h"

#include <algorithm>

#include "foundation/text.h"

namespace station {

Sql& Sql::operator+=(const Sql& other) {
  text += other.text;
  values.insert(values.end(), other.values.begin(), other.values.end());
  return *this;
}

namespace {

// Moves the pattern up to its next place to the end of the text.
void Advance(std::string_view& pattern, std::string_view place, std::string& text) {
  const std::size_t position = pattern.find(place);
  text += pattern.substr(0, position);
  pattern.remove_prefix(position + place.size());
}

}  // namespace

void Sql::Append(std::string_view& pattern, SqlName name) {
  Advance(pattern, "%s", text);
  text += name.Text();
}

void Sql::Append(std::string_view& pattern, const Sql& piece) {
  Advance(pattern, "%s", text);
  *this += piece;
}

void Sql::Append(std::string_view& pattern, const DbValue& value) {
  Advance(pattern, "?", text);
  text += '?';
  values.push_back(value);
}

void Sql::Append(std::string_view& pattern, std::string_view value) {
  Append(pattern, DbValue(Trim(ReplaceNullChars(value, ' '))));
}

void TSQLSubCriteria::Add(SqlName joiner, const Sql& condition) {
  if (condition.empty()) return;
  if (!criteria_.empty()) criteria_ += {"%s", joiner};
  criteria_ += {"(%s)", condition};
}

void TSQLSelect::AddExplicitJoin(const Sql& join) {
  const bool known = select_.text.find(join.text) != std::string::npos ||
                     std::ranges::find(joins_, join.text, &Sql::text) != joins_.end();
  if (!known) joins_.push_back(join);
}

void TSQLSelect::AddOrder(const Sql& order) {
  order_ += {"%s%s", order_.empty() ? SqlName(" ORDER BY ") : SqlName(", "), order};
}

void TSQLSelect::AddExpectedRows(std::int64_t count) {
  constexpr int kFew = 200;
  fetching_ = count <= kFew ? Sql(" FOR UPDATE") : Sql();
}

Sql TSQLSelect::GetSQLStatement() const {
  Sql statement = select_;
  for (const Sql& join : joins_) statement += {" %s", join};
  const Sql& conditions = where_.SQLSubCriteria();
  if (!conditions.empty()) statement += {" WHERE %s", conditions};
  statement += order_;
  statement += rows_;
  statement += fetching_;
  return statement;
}

void SqlColumnValues::AddColumnValue(SqlName column, DbValue value, EmptyText empty) {
  if (const auto* text = std::get_if<std::string>(&value.Get())) {
    value = Trim(ReplaceNullChars(*text, ' '));
    if (std::get<std::string>(value.Get()).empty() && empty == EmptyText::Null) value = nullptr;
  }
  columns_.emplace_back(column, std::move(value));
}

const std::vector<std::pair<SqlName, DbValue>>& SqlColumnValues::Columns(
    std::string_view statement) const {
  if (columns_.empty()) {
    throw std::logic_error("No columns specified for " + std::string(statement) + ".");
  }
  return columns_;
}

Sql TZRSQLInsertIntoTable::GetSQL() const {
  Sql names;
  Sql values;
  for (const auto& [column, value] : Columns("insert")) {
    const SqlName comma = names.empty() ? SqlName("") : SqlName(", ");
    names += {"%s%s", comma, column};
    values += {"%s?", comma, value};
  }
  return {"INSERT INTO %s (%s) VALUES (%s)", table_, names, values};
}

Sql TZRSQLUpdateTable::GetSQL() const {
  Sql changes;
  for (const auto& [column, value] : Columns("update")) {
    changes += {"%s%s = ?", changes.empty() ? SqlName("") : SqlName(", "), column, value};
  }
  Sql statement("UPDATE %s SET %s", table_, changes);
  const Sql& conditions = where_.SQLSubCriteria();
  if (!conditions.empty()) statement += {" WHERE %s", conditions};
  return statement;
}

std::vector<std::string> SplitSearchList(std::string_view list) {
  std::vector<std::string> parts;
  for (std::size_t begin = 0; begin <= list.size();) {
    const std::size_t end = std::min(list.find('\\', begin), list.size());
    std::string part = Trim(list.substr(begin, end - begin));
    if (!part.empty()) parts.push_back(std::move(part));
    begin = end + 1;
  }
  return parts;
}

std::string AddLikeWildcard(std::string_view text) {
  const bool has_one = text.ends_with('%') && !text.ends_with("%%");
  return std::string(text) + (text.empty() || has_one ? "" : "%");
}

Sql BuildContainingCriteria(std::string_view search_text, SqlName column, SqlName joiner) {
  std::string text(search_text);
  std::ranges::replace_if(
      text, [](unsigned char c) { return c < ' '; }, ' ');
  Sql criteria;
  for (const std::string& word : ParseTextForWords(text)) {
    const std::string part = TrimAndTruncate(word, 32);
    if (part.empty()) continue;
    if (!criteria.empty()) criteria += {" %s ", joiner};
    criteria += {"(%s CONTAINING ?)", column, part};
  }
  return criteria;
}

}  // namespace station
