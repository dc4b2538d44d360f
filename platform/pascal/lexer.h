#pragma once

#include <string>
#include <string_view>

#include "platform/pascal/value.h"

namespace station::pascal {

// Takes a script apart. Names come in small letters, comments not at all.
class Lexer {
 public:
  enum class Kind { End, Name, Integer, Real, Text, Sign };

  explicit Lexer(std::string source) : source_(std::move(source)) { Next(); }

  // The word at hand.
  Kind kind = Kind::End;
  std::string word;  // a name or a sign
  Value value;       // of the others
  int row = 1, column = 1;

  void Next();

  bool Is(std::string_view text) const {
    return (kind == Kind::Name || kind == Kind::Sign) && word == text;
  }
  // Goes on if it is that one.
  bool Take(std::string_view text);
  void Need(std::string_view text);
  std::string TakeName();

  [[noreturn]] void Fail(const std::string& message) const;

 private:
  char At(std::size_t offset = 0) const {
    return at_ + offset < source_.size() ? source_[at_ + offset] : '\0';
  }
  void SkipSpace();
  void SkipComment(std::size_t opening, std::string_view closing);
  void ReadNumber();
  void ReadText();
  char16_t ReadCharacterCode();

  const std::string source_;
  std::size_t at_ = 0, line_start_ = 0;
  int line_ = 1;
};

}  // namespace station::pascal
