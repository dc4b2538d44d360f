#pragma once

#include <chrono>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/firebird.h"

namespace station {

// Of a name in SQL. std::toupper obeys the locale of the host program.
constexpr char UpperCase(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

// A text with ":NAME" for its parameters, as the database takes it: "?" for each, and their names
// in order, in capitals. Colons within quotes and comments are left alone.
struct NamedSql {
  std::string text;
  std::vector<std::string> names;
};
NamedSql ParseNamedSql(std::string_view text);

// Whether the text is a query and nothing else.
bool IsSelect(std::string_view text);
// Whether it updates or deletes the rows that it finds.
bool ChangesFoundRows(std::string_view text);

// The text as the log may have it when somebody else has put values into it: without them.
std::string WithoutLiterals(std::string_view text);

// The text with other names for some tables, which are given in capitals. Names in quotes stay.
std::string RenameTables(std::string_view text, const std::map<std::string, std::string>& names);

// Some "?" in the text made to take texts of this many characters; 0 leaves one as it is. The
// database refuses a text that is longer than the column it is compared with; made longer, it is
// compared and differs. A statement has no room for hundreds of the widest ones.
std::string WidenParameters(std::string_view text, const std::vector<std::size_t>& widths);

// A prepared statement with what the station knows about it.
struct PreparedStatement {
  std::string text;  // as its user wrote it
  std::vector<std::string> names;
  std::unique_ptr<FirebirdStatement> statement;
  bool changes = false;        // needs a transaction that may write
  bool has_blobs = false;      // among its columns
  bool is_procedure = false;   // called by its name
  std::vector<bool> optional;  // the inputs of the procedure that have a default
  // As a query, the last time.
  std::chrono::steady_clock::time_point opened;
};

// With named parameters, or with "?" for values that come in order. A text of one word names a
// procedure, which is then called with its inputs by name.
enum class SqlParameters { Named, Ordered };
std::unique_ptr<PreparedStatement> Prepare(const std::string& text, SqlParameters parameters,
                                           FirebirdTransaction& transaction);

// The prepared statements of a connection that are not in use, the last used ones first.
class StatementCache {
 public:
  // Null when the text has to be prepared.
  std::unique_ptr<PreparedStatement> Take(const std::string& text);
  void GiveBack(std::unique_ptr<PreparedStatement> statement);
  void Clear();

 private:
  using Idle = std::list<std::unique_ptr<PreparedStatement>>;
  Idle idle_;
  std::unordered_multimap<std::string_view, Idle::iterator> by_text_;
};

}  // namespace station
