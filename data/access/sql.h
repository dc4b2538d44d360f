#pragma once

#include <algorithm>
#include <concepts>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "database/connection/db_statement.h"

namespace station {

// SQL that is put together at run time, for searches by any of many criteria and for changes of any
// of many columns. Its text consists of constants of this program alone and every value is bound,
// so nothing that anybody types can become SQL.
//
//   TSQLSelect select("SELECT S.INTERNALSTUDYID FROM PATIENTSTUDY S");
//   select.AddCriteria({"S.STATUSORDER = ?", status});
//   select.AddCriteria({"S.ACCESSIONNUMBER = ?", accession});
//   query.Open(select);

// The name of a column or a table, an operator.
class SqlName {
 public:
  consteval SqlName(const char* text) : text_(text) {}
  constexpr std::string_view Text() const { return text_; }

 private:
  std::string_view text_;
};

template <class... Args>
class SqlPattern;

// A piece of SQL with its values. In the pattern "?" stands for a value and "%s" for a constant or
// another piece: Sql("S.%sUSERID = ?", column_prefix, user_id). Texts are bound without the blanks
// around them, unless they come as a DbValue.
class Sql : public BoundSql {
 public:
  Sql() = default;
  template <class... Args>
  Sql(SqlPattern<std::type_identity_t<Args>...> pattern, const Args&... args) {
    std::string_view rest = pattern.Text();
    (Append(rest, args), ...);
    text += rest;
  }

  bool empty() const { return text.empty(); }
  Sql& operator+=(const Sql& other);

 private:
  void Append(std::string_view& pattern, SqlName name);
  void Append(std::string_view& pattern, const Sql& piece);
  void Append(std::string_view& pattern, const DbValue& value);
  void Append(std::string_view& pattern, std::string_view value);
  template <std::convertible_to<std::string_view> T>
  void Append(std::string_view& pattern, const T& value) {
    Append(pattern, std::string_view(value));
  }
};

// A constant whose places fit the arguments; anything else does not compile.
template <class... Args>
class SqlPattern {
 public:
  consteval SqlPattern(const char* text) : text_(text) {
    std::size_t position = 0;
    (Pass < std::same_as<Args, SqlName> || std::derived_from < Args, Sql >> (position), ...);
    if (Next(position) != text_.npos) throw std::invalid_argument("more places than arguments");
  }
  constexpr std::string_view Text() const { return text_; }

 private:
  consteval std::size_t Next(std::size_t from) const {
    return std::min(text_.find('?', from), text_.find("%s", from));
  }
  template <bool is_text>
  consteval void Pass(std::size_t& position) const {
    position = Next(position);
    if (position == text_.npos) throw std::invalid_argument("more arguments than places");
    if (is_text != (text_[position] == '%')) throw std::invalid_argument("wrong kind of place");
    ++position;
  }

  std::string_view text_;
};

// Conditions, each in parentheses, joined in the order in which they come. Empty ones are left out.
class TSQLSubCriteria {
 public:
  void AddCriteria(const Sql& condition) { Add(" AND ", condition); }
  void AddOptionalCriteria(const Sql& condition) { Add(" OR ", condition); }
  const Sql& SQLSubCriteria() const { return criteria_; }

 private:
  void Add(SqlName joiner, const Sql& condition);

  Sql criteria_;
};

// One condition for each value, of which one has to hold: AnyOf("S.PRIORITY = ?", priorities).
template <class Values>
Sql AnyOf(SqlPattern<typename Values::value_type> condition, const Values& values) {
  TSQLSubCriteria any;
  for (const auto& value : values) any.AddOptionalCriteria({condition, value});
  return any.SQLSubCriteria();
}

// For "S.STATE IN %s". Nothing is in the list of no values.
template <class Values>
Sql InList(const Values& values) {
  Sql list;
  for (const auto& value : values) {
    list += {"%s?", list.empty() ? SqlName("") : SqlName(", "), value};
  }
  return {"(%s)", list.empty() ? Sql("NULL") : list};
}

class TSQLSelect {
 public:
  // Only what follows the tables, for ReadAll.
  TSQLSelect() = default;
  // From SELECT to the end of the FROM clause, with the joins that are always needed.
  explicit TSQLSelect(Sql select) : select_(std::move(select)) {}

  // Does nothing when the join is there already.
  void AddExplicitJoin(const Sql& join);
  void AddCriteria(const Sql& condition) { where_.AddCriteria(condition); }
  void AddOptionalCriteria(const Sql& condition) { where_.AddOptionalCriteria(condition); }
  void AddOrder(const Sql& order);
  void AddRowsLimit(int count) { rows_ = {" ROWS ?", count}; }
  // For callers who are going to read about so many rows, however many there are. A database server
  // looks for the next thousand at once, which takes seconds where hardly any fit. It looks for
  // each of a few rows only when it is fetched.
  void AddExpectedRows(std::int64_t count);

  Sql GetSQLStatement() const;
  operator BoundSql() const { return GetSQLStatement(); }

 private:
  Sql select_;
  std::vector<Sql> joins_;
  TSQLSubCriteria where_;
  Sql order_;
  Sql rows_;
  Sql fetching_;
};

enum class EmptyText { Null, Kept };

// The columns of a row that a statement writes.
class SqlColumnValues {
 public:
  // A text is written without the blanks around it.
  void AddColumnValue(SqlName column, DbValue value, EmptyText empty = EmptyText::Null);

 protected:
  // Throws std::logic_error when there are none.
  const std::vector<std::pair<SqlName, DbValue>>& Columns(std::string_view statement) const;

 private:
  std::vector<std::pair<SqlName, DbValue>> columns_;
};

class TZRSQLInsertIntoTable : public SqlColumnValues {
 public:
  explicit TZRSQLInsertIntoTable(SqlName table) : table_(table) {}
  Sql GetSQL() const;
  operator BoundSql() const { return GetSQL(); }

 private:
  SqlName table_;
};

// Without conditions it changes all rows.
class TZRSQLUpdateTable : public SqlColumnValues {
 public:
  explicit TZRSQLUpdateTable(SqlName table) : table_(table) {}
  void AddUpdateWhereAnd(const Sql& condition) { where_.AddCriteria(condition); }
  void AddUpdateWhereOr(const Sql& condition) { where_.AddOptionalCriteria(condition); }
  Sql GetSQL() const;
  operator BoundSql() const { return GetSQL(); }

 private:
  SqlName table_;
  TSQLSubCriteria where_;
};

// The parts of a list such as "CITY\STATE", without blanks around them and without empty ones.
std::vector<std::string> SplitSearchList(std::string_view list);

// The pattern of a LIKE comparison that finds what begins with the text.
std::string AddLikeWildcard(std::string_view text);

// Finds columns that contain the words of a search text: all of them for "AND", one for "OR". A
// phrase in double quotes is one word, and of a long word 32 characters count.
Sql BuildContainingCriteria(std::string_view search_text, SqlName column, SqlName joiner);

}  // namespace station
