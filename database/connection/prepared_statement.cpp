#include "database/connection/prepared_statement.h"

#include <algorithm>
#include <cassert>
#include <cctype>

namespace station {

namespace {

// Enough for every statement of the busiest services; texts composed at run time push each other
// out.
constexpr std::size_t kKeptStatements = 200;

bool IsNameCharacter(char c) {
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$';
}

std::string InCapitals(std::string_view name) {
  std::string capitals(name);
  std::ranges::transform(capitals, capitals.begin(), UpperCase);
  return capitals;
}

// The end of what starts at the position and holds no parameters: a quoted text, a comment, or one
// character of anything else.
std::size_t SkipPlain(std::string_view text, std::size_t at) {
  const auto after = [&](std::string_view end, std::size_t from) {
    const std::size_t found = text.find(end, from);
    return found == std::string_view::npos ? text.size() : found + end.size();
  };
  const std::string_view rest = text.substr(at);
  if (rest.starts_with('\'') || rest.starts_with('"')) return after(rest.substr(0, 1), at + 1);
  if (rest.starts_with("--")) return after("\n", at);
  if (rest.starts_with("/*")) return after("*/", at + 2);
  return at + 1;
}

bool IsProcedureName(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, IsNameCharacter);
}

// The call of a procedure with all its inputs, named as the procedure names them.
NamedSql DescribeProcedure(const std::string& name, std::vector<bool>& optional,
                           FirebirdTransaction& transaction) {
  FirebirdStatement inputs(transaction,
                           "SELECT TRIM(P.RDB$PARAMETER_NAME),"
                           " COALESCE(P.RDB$DEFAULT_SOURCE, F.RDB$DEFAULT_SOURCE)"
                           " FROM RDB$PROCEDURE_PARAMETERS P"
                           " JOIN RDB$FIELDS F ON F.RDB$FIELD_NAME = P.RDB$FIELD_SOURCE"
                           " WHERE P.RDB$PROCEDURE_NAME = UPPER(?) AND P.RDB$PARAMETER_TYPE = 0"
                           " AND P.RDB$PACKAGE_NAME IS NULL ORDER BY P.RDB$PARAMETER_NUMBER");
  const DbValue wanted(name);
  const DbValue* const values[] = {&wanted};
  inputs.Open(transaction, values);
  NamedSql call{"EXECUTE PROCEDURE " + name, {}};
  while (inputs.Fetch()) {
    call.text += call.names.empty() ? " (?" : ", ?";
    call.names.push_back(inputs[0].AsString());
    optional.push_back(!inputs[1].IsNull());
  }
  if (!call.names.empty()) call.text += ")";
  return call;
}

}  // namespace

NamedSql ParseNamedSql(std::string_view text) {
  NamedSql result;
  result.text.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = SkipPlain(text, at);
    if (text[at] != ':') {
      result.text.append(text.substr(at, end - at));
      at = end;
      continue;
    }
    while (end < text.size() && IsNameCharacter(text[end])) ++end;
    result.names.push_back(InCapitals(text.substr(at + 1, end - at - 1)));
    result.text += '?';
    at = end;
  }
  return result;
}

static std::string FirstWord(std::string_view text) {
  const std::size_t begin = std::min(text.find_first_not_of(" \t\r\n"), text.size());
  const std::size_t end =
      std::find_if_not(text.begin() + begin, text.end(), IsNameCharacter) - text.begin();
  return InCapitals(text.substr(begin, end - begin));
}

bool IsSelect(std::string_view text) {
  const std::string word = FirstWord(text);
  return word == "SELECT" || word == "WITH";
}

bool ChangesFoundRows(std::string_view text) {
  const std::string word = FirstWord(text);
  return word == "UPDATE" || word == "DELETE";
}

std::string WithoutLiterals(std::string_view text) {
  std::string result;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = SkipPlain(text, at);
    result.append(text[at] == '\'' ? "'…'" : text.substr(at, end - at));
    at = end;
  }
  return result;
}

std::string RenameTables(std::string_view text, const std::map<std::string, std::string>& names) {
  std::string result;
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = SkipPlain(text, at);
    if (text[at] == ':' || IsNameCharacter(text[at])) {
      while (end < text.size() && IsNameCharacter(text[end])) ++end;
    }
    const auto renamed = names.find(InCapitals(text.substr(at, end - at)));
    result.append(renamed == names.end() ? text.substr(at, end - at) : renamed->second);
    at = end;
  }
  return result;
}

std::string WidenParameters(std::string_view text, const std::vector<std::size_t>& widths) {
  std::string result;
  std::size_t parameter = 0;
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t end = SkipPlain(text, at);
    const std::size_t width =
        text[at] == '?' && parameter < widths.size() ? widths[parameter++] : 0;
    if (width > 0) {
      result += "CAST(? AS VARCHAR(" + std::to_string(width) + "))";
    } else {
      result.append(text.substr(at, end - at));
    }
    at = end;
  }
  return result;
}

std::unique_ptr<PreparedStatement> Prepare(const std::string& text, SqlParameters parameters,
                                           FirebirdTransaction& transaction) {
  auto made = std::make_unique<PreparedStatement>();
  made->text = text;
  NamedSql sql;
  if (IsProcedureName(text)) {
    made->is_procedure = true;
    sql = DescribeProcedure(text, made->optional, transaction);
  } else if (parameters == SqlParameters::Named) {
    sql = ParseNamedSql(text);
  } else {
    sql.text = text;
  }
  made->statement = std::make_unique<FirebirdStatement>(transaction, sql.text);
  made->names = std::move(sql.names);
  made->changes = made->statement->IsChange();
  made->has_blobs = std::ranges::any_of(made->statement->Columns(), [](const DbColumn& column) {
    return column.type == DbType::TextBlob || column.type == DbType::BinaryBlob;
  });
  return made;
}

std::unique_ptr<PreparedStatement> StatementCache::Take(const std::string& text) {
  const auto found = by_text_.find(text);
  if (found == by_text_.end()) return nullptr;
  const Idle::iterator place = found->second;
  by_text_.erase(found);
  std::unique_ptr<PreparedStatement> statement = std::move(*place);
  idle_.erase(place);
  return statement;
}

void StatementCache::GiveBack(std::unique_ptr<PreparedStatement> statement) {
  assert(!statement->statement->IsOpen());
  idle_.push_front(std::move(statement));
  by_text_.emplace(idle_.front()->text, idle_.begin());
  if (idle_.size() <= kKeptStatements) return;
  const auto last = std::prev(idle_.end());
  const auto [first, end] = by_text_.equal_range((*last)->text);
  by_text_.erase(std::find_if(first, end, [&](const auto& entry) { return entry.second == last; }));
  idle_.pop_back();
}

void StatementCache::Clear() {
  by_text_.clear();
  idle_.clear();
}

}  // namespace station
