/*
 * Cuts SQL text into statements, tells from the first words what each one makes, and takes apart
 * the bracketed lists within them. All of this rests on Reader, which passes a quoted text or a
 * comment as one part, so that a semicolon, comma or bracket in it doesn't count. ParseSchema
 * hands each result of SplitStatements to Classify, while TableEntries and WithoutBody read the
 * text of a single statement. Keywords are matched in upper case only.
 */
#include "database/schema.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <map>
#include <stdexcept>

namespace station {

namespace {

bool IsWordCharacter(char c) {
  // Without the cast, a negative char, as in UTF-8 text, would be undefined behaviour in isalnum.
  return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '$';
}

bool IsSpace(char c) {
  return std::isspace(static_cast<unsigned char>(c)) != 0;
}

std::string_view Trim(std::string_view text) {
  while (!text.empty() && IsSpace(text.front())) text.remove_prefix(1);
  while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
  return text;
}

// Walks through SQL: each step passes a word, a quoted text, a comment or one other character.
class Reader {
 public:
  explicit Reader(std::string_view text) : text_(text) {}

  bool Next() {
    start_ = end_;
    if (start_ >= text_.size()) return false;
    const std::string_view rest = text_.substr(start_);
    is_comment_ = rest.starts_with("--") || rest.starts_with("/*");
    if (is_comment_) {
      end_ = After(rest.starts_with("--") ? "\n" : "*/", start_ + 2);
    } else if (rest.front() == '\'' || rest.front() == '"') {
      // A doubled quote ends one part and begins the next, so 'it''s' passes as two parts that
      // together cover the text.
      end_ = After(rest.substr(0, 1), start_ + 1);
    } else {
      end_ = start_ + 1;
      while (IsWordCharacter(rest.front()) && end_ < text_.size() && IsWordCharacter(text_[end_])) {
        ++end_;
      }
    }
    // Counted once the part is passed: at the outermost opening bracket Depth is already 1, at its
    // closing one 0 again.
    if (Part() == "(") ++depth_;
    if (Part() == ")") --depth_;
    return true;
  }

  std::string_view Part() const { return text_.substr(start_, end_ - start_); }
  std::size_t Start() const { return start_; }
  std::size_t End() const { return end_; }
  int Depth() const { return depth_; }
  bool IsBlank() const { return is_comment_ || IsSpace(text_[start_]); }

 private:
  std::size_t After(std::string_view end, std::size_t from) const {
    const std::size_t found = text_.find(end, from);
    return found == std::string_view::npos ? text_.size() : found + end.size();
  }

  std::string_view text_;
  std::size_t start_ = 0;
  std::size_t end_ = 0;
  int depth_ = 0;
  bool is_comment_ = false;
};

// What the statement says first, without the words that only say how.
std::vector<std::string> LeadingWords(std::string_view text) {
  constexpr std::array kNoise{"OR",  "ALTER", "GLOBAL",     "TEMPORARY", "UNIQUE",
                              "ASC", "DESC",  "DESCENDING", "INTO",      "ADD"};
  std::vector<std::string> words;
  Reader reader(text);
  while (words.size() < 5 && reader.Next()) {
    if (reader.IsBlank()) continue;
    std::string word(reader.Part());
    std::erase(word, '"');
    // The first word stays even if it is in the list, or ALTER TABLE would lose its verb. CREATE
    // OR ALTER PROCEDURE P becomes CREATE, PROCEDURE, P.
    if (words.empty() || std::ranges::find(kNoise, word) == kNoise.end()) words.push_back(word);
  }
  // Fills up short statements with empty words, so that callers can use the indexes 0 to 4
  // unchecked.
  words.resize(5);
  return words;
}

SchemaStatement Classify(std::string_view text) {
  using Kind = SchemaStatement::Kind;
  static const std::map<std::string, Kind> kinds{
      {"EXCEPTION", Kind::Exception}, {"SEQUENCE", Kind::Sequence}, {"TABLE", Kind::Table},
      {"INDEX", Kind::Index},         {"VIEW", Kind::View},         {"PROCEDURE", Kind::Routine},
      {"FUNCTION", Kind::Routine},    {"TRIGGER", Kind::Trigger}};
  const std::vector<std::string> words = LeadingWords(text);
  if (words[0] == "INSERT") return {Kind::Rows, "TABLE", words[1], std::string(text)};
  // ALTER TABLE T ADD CONSTRAINT C arrives without its ADD, which puts CONSTRAINT at 3 and C at 4.
  if (words[0] == "ALTER" && words[1] == "TABLE" && words[3] == "CONSTRAINT") {
    return {Kind::Constraint, words[3], words[4], std::string(text)};
  }
  const auto kind = kinds.find(words[1]);
  if (words[0] != "CREATE" || kind == kinds.end()) {
    throw std::runtime_error("Not a statement of a schema: " + std::string(text.substr(0, 80)));
  }
  return {kind->second, words[1], words[2], std::string(text)};
}

}  // namespace

std::vector<std::string> SplitStatements(std::string_view text) {
  std::vector<std::string> statements;
  std::string_view terminator = ";";
  Reader reader(text);
  std::size_t start = std::string_view::npos;
  while (reader.Next()) {
    if (start == std::string_view::npos) {
      // Blanks and comments before a statement are dropped; those within it stay.
      if (reader.IsBlank()) continue;
      start = reader.Start();
    }
    if (reader.Part() != terminator) continue;
    const std::string_view statement = Trim(text.substr(start, reader.Start() - start));
    start = std::string_view::npos;
    if (statement.starts_with("SET TERM ")) {
      // After SET TERM ^ ; this is ^, until SET TERM ; ^ brings the semicolon back. It has to be a
      // single part for Reader: one sign or one word.
      terminator = statement.substr(statement.rfind(' ') + 1);
    } else {
      statements.emplace_back(statement);
    }
  }
  if (start != std::string_view::npos) {
    throw std::runtime_error("A schema ends within: " + std::string(text.substr(start, 80)));
  }
  return statements;
}

std::vector<SchemaStatement> ParseSchema(std::string_view text) {
  std::vector<SchemaStatement> schema;
  for (const std::string& statement : SplitStatements(text)) schema.push_back(Classify(statement));
  return schema;
}

std::vector<TableEntry> TableEntries(std::string_view text) {
  std::vector<TableEntry> entries;
  Reader reader(text);
  std::size_t start = 0;
  while (reader.Next()) {
    // Start is 0 until the list opens. In (A DECIMAL(9,2), B INTEGER) the comma between 9 and 2 is
    // at depth 2, so it separates nothing and two entries result.
    const bool opens = reader.Part() == "(" && reader.Depth() == 1 && start == 0;
    const bool closes = reader.Part() == ")" && reader.Depth() == 0;
    const bool separates = reader.Part() == "," && reader.Depth() == 1;
    if (start > 0 && (closes || separates)) {
      const std::string entry(Trim(text.substr(start, reader.Start() - start)));
      const std::vector<std::string> words = LeadingWords(entry);
      const bool is_constraint = words[0] == "CONSTRAINT";
      entries.push_back({words[is_constraint ? 1 : 0], entry, is_constraint});
    }
    if (closes) break;
    if (opens || separates) start = reader.End();
  }
  return entries;
}

std::string WithoutBody(const SchemaStatement& routine) {
  bool returns = false;
  Reader reader(routine.text);
  while (reader.Next()) {
    // An AS within brackets, as in a CAST, doesn't begin the body.
    if (reader.Depth() > 0) continue;
    if (reader.Part() == "RETURNS") returns = true;
    if (reader.Part() != "AS") continue;
    // A function is asked for first, since it has RETURNS as well. SUSPEND makes a procedure with
    // outputs one that other code can select from.
    const char* body = routine.what == "FUNCTION" ? " BEGIN RETURN NULL; END"
                       : returns                  ? " BEGIN SUSPEND; END"
                                                  : " BEGIN END";
    return routine.text.substr(0, reader.End()) + body;
  }
  throw std::runtime_error("A routine without body: " + routine.name);
}

}  // namespace station
