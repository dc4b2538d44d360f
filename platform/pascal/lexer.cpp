/*
 * Cuts the source into words and holds one at a time, with no way back. Next skips blanks and
 * comments, notes row and column, and lets the first character decide which reader fills `word` or
 * `value`; `kind` tells which of them counts. Take and Need test the word at hand and move on, so
 * the parser's control flow follows them. The readers all advance the same position, and the start
 * of the current line is kept along with it to work out columns.
 */
#include "platform/pascal/lexer.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace station::pascal {
namespace {

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}
bool IsLetter(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}
char SmallLetter(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

}  // namespace

void Lexer::Fail(const std::string& message) const {
  throw ScriptError(message, row, column);
}

bool Lexer::Take(std::string_view text) {
  if (!Is(text)) return false;
  Next();
  return true;
}

void Lexer::Need(std::string_view text) {
  if (!Take(text)) Fail("'" + std::string(text) + "' expected");
}

std::string Lexer::TakeName() {
  if (kind != Kind::Name) Fail("Identifier expected");
  std::string name = std::move(word);
  Next();
  return name;
}

void Lexer::SkipSpace() {
  for (;;) {
    const char c = At();
    if (c == '\n') {
      ++line_;
      line_start_ = ++at_;
    } else if (c == ' ' || c == '\t' || c == '\r') {
      ++at_;
    } else if (c == '/' && At(1) == '/') {
      // Stops at the line break, not behind it, so that the branch above counts the line. In the
      // last line find gives npos, which min turns into the end.
      at_ = std::min(source_.find('\n', at_), source_.size());
    } else if (c == '{') {
      SkipComment(1, "}");
    } else if (c == '(' && At(1) == '*') {
      SkipComment(2, "*)");
    } else {
      return;
    }
  }
}

void Lexer::SkipComment(std::size_t opening, std::string_view closing) {
  // The search begins behind the opening, so the star in "(*)" doesn't close the comment. Comments
  // don't nest: the first closing ends them.
  const std::size_t end = source_.find(closing, at_ + opening);
  if (end == std::string::npos) throw ScriptError("Comment without end", line_, column);
  for (; at_ < end; ++at_) {
    if (source_[at_] != '\n') continue;
    ++line_;
    line_start_ = at_ + 1;
  }
  at_ += closing.size();
}

void Lexer::Next() {
  SkipSpace();
  row = line_;
  column = static_cast<int>(at_ - line_start_) + 1;
  word.clear();
  const char c = At();
  if (at_ >= source_.size()) {
    kind = Kind::End;
  } else if (IsLetter(c)) {
    kind = Kind::Name;
    while (IsLetter(At()) || IsDigit(At())) word += SmallLetter(source_[at_++]);
  } else if (IsDigit(c) || c == '$') {
    ReadNumber();
  } else if (c == '\'' || c == '#') {
    ReadText();
  } else {
    static constexpr std::array<std::string_view, 5> kPairs = {":=", "<=", ">=", "<>", ".."};
    kind = Kind::Sign;
    word = source_.substr(at_, 2);
    // Two characters are tried first, or ":=" would fall apart into ":" and "=". An unknown
    // character becomes a sign too and is left to the parser.
    if (!std::ranges::count(kPairs, word)) word.resize(1);
    at_ += word.size();
  }
}

void Lexer::ReadNumber() {
  const char* const end = source_.data() + source_.size();
  const char* first = source_.data() + at_;
  const bool is_hex = *first == '$';
  if (is_hex) ++first;
  const char* last = first;
  while (last != end && IsDigit(*last)) ++last;
  // "1..5" has no decimals.
  const bool has_decimals = last + 1 < end && *last == '.' && IsDigit(last[1]);
  const bool has_exponent = last + 1 < end && SmallLetter(*last) == 'e' &&
                            (IsDigit(last[1]) || last[1] == '-' || last[1] == '+');
  std::from_chars_result read{};
  if (!is_hex && (has_decimals || has_exponent)) {
    double number = 0;
    read = std::from_chars(first, end, number);
    kind = Kind::Real;
    value = number;
  } else {
    std::uint64_t number = 0;
    read = std::from_chars(first, end, number, is_hex ? 16 : 10);
    kind = Kind::Integer;
    value = static_cast<std::int64_t>(number);
  }
  // Hexadecimal digits may fill all 64 bits, so $FFFFFFFFFFFFFFFF is -1. A decimal number above
  // 9223372036854775807 would turn negative in the cast and is refused.
  const bool fits = kind == Kind::Real || is_hex || AsInteger(value) >= 0;
  if (read.ec != std::errc() || !fits) Fail("This is no number");
  at_ = read.ptr - source_.data();
}

// 'It''s'#13#10 is one text.
void Lexer::ReadText() {
  std::string bytes;
  Text text;
  const auto flush = [&] {
    // Bytes are converted together, since one character can take several in UTF-8.
    text += FromUtf8(bytes);
    bytes.clear();
  };
  while (At() == '\'' || At() == '#') {
    if (At() == '#') {
      flush();
      text += ReadCharacterCode();
      continue;
    }
    for (++at_;; ++at_) {
      if (At() == '\'' && At(1) == '\'') {
        // Steps onto the second quote of a pair, which is then added below like any character.
        ++at_;
      } else if (At() == '\'') {
        break;
      }
      if (at_ >= source_.size() || At() == '\n') Fail("Text without end");
      bytes += At();
    }
    ++at_;
  }
  flush();
  kind = Kind::Text;
  value = std::move(text);
}

char16_t Lexer::ReadCharacterCode() {
  const bool is_hex = At(1) == '$';
  const char* const first = source_.data() + at_ + (is_hex ? 2 : 1);
  // Sixteen bits make from_chars refuse codes above 65535.
  std::uint16_t code = 0;
  const auto read = std::from_chars(first, source_.data() + source_.size(), code, is_hex ? 16 : 10);
  if (read.ec != std::errc()) Fail("This is no character");
  at_ = read.ptr - source_.data();
  return code;
}

}  // namespace station::pascal
