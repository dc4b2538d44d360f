#include <algorithm>

#include "platform/fold_case.h"
#include "platform/pascal/library.h"

namespace station::pascal {
namespace {

using Integer = std::int64_t;

constexpr bool IsBlank(char16_t c) {
  return c <= u' ';
}

Text Trimmed(const Text& text, bool left, bool right) {
  auto first = text.begin(), last = text.end();
  if (left) first = std::find_if_not(first, last, IsBlank);
  while (right && last != first && IsBlank(last[-1])) --last;
  return {first, last};
}

// Characters of the Latin alphabet alone, or of all that have two sizes.
Text SmallLetters(const Text& text) {
  Text small = text;
  for (char16_t& c : small) {
    if (c >= u'A' && c <= u'Z') c = static_cast<char16_t>(c - u'A' + u'a');
  }
  return small;
}
Text Capitals(const Text& text) {
  return FromUtf8(FoldCase(ToUtf8(text)));
}

// In one pass: a text may hold millions of what is replaced.
Text Replaced(const Text& text, const Text& old, const Text& by) {
  if (old.empty()) return text;
  Text result;
  std::size_t from = 0;
  for (std::size_t at; (at = text.find(old, from)) != Text::npos; from = at + old.size()) {
    result.append(text, from, at - from).append(by);
  }
  return result.append(text, from);
}

// From 1, and no more than there is.
std::pair<std::size_t, std::size_t> Range(const Text& text, Integer first, Integer count) {
  const Integer size = static_cast<Integer>(text.size());
  first = std::clamp<Integer>(first, 1, size + 1);
  return {first - 1, std::clamp<Integer>(count, 0, size - first + 1)};
}

std::size_t Size(const Value& value) {
  if (const auto* items = std::get_if<ItemsRef>(&value)) return *items ? (*items)->size() : 0;
  return AsText(value).size();
}

Text Character(Integer code) {
  return Text(1, static_cast<char16_t>(code));
}

}  // namespace

std::span<const Library::Line> TextFunctions() {
  static const Library::Line lines[] = {
      {"function Length(Value: anything): Integer",
       Native([](const Value& value) -> Integer { return Size(value); })},
      {"function Copy(S: string; Index: Integer; Count: ?Integer): string",
       Native([](const Text& text, Integer index, std::optional<Integer> count) {
         const auto [first, size] = Range(text, index, count.value_or(INT32_MAX));
         return Text(text, first, size);
       })},
      {"function Pos(Part, S: string): Integer",
       Native([](const Text& part, const Text& text) -> Integer {
         return part.empty() ? 0 : text.find(part) + 1;
       })},
      {"procedure Delete(var S: string; Index, Count: Integer)",
       Native([](Text& text, Integer index, Integer count) {
         if (index < 1) return;
         const auto [first, size] = Range(text, index, count);
         text.erase(first, size);
       })},
      {"procedure Insert(Part: string; var S: string; Index: Integer)",
       Native([](const Text& part, Text& text, Integer index) {
         text.insert(Range(text, index, 0).first, part);
       })},
      {"function StringReplace(S, Old, By: string): string", Native(Replaced)},
      {"function StringOfChar(C: Char; Count: Integer): string",
       Native([](const Text& character, Integer count) {
         return Text(std::max<Integer>(count, 0), character.empty() ? u' ' : character[0]);
       })},
      {"function UpperCase(S: string): string", Native(Capitals)},
      {"function AnsiUpperCase(S: string): string", Native(Capitals)},
      {"function LowerCase(S: string): string", Native(SmallLetters)},
      {"function AnsiLowerCase(S: string): string", Native(SmallLetters)},
      {"function Trim(S: string): string",
       Native([](const Text& text) { return Trimmed(text, true, true); })},
      {"function TrimLeft(S: string): string",
       Native([](const Text& text) { return Trimmed(text, true, false); })},
      {"function TrimRight(S: string): string",
       Native([](const Text& text) { return Trimmed(text, false, true); })},
      {"function CompareStr(A, B: string): Integer",
       Native([](const Text& a, const Text& b) -> Integer { return Compare(a, b); })},
      {"function CompareText(A, B: string): Integer",
       Native([](const Text& a, const Text& b) -> Integer {
         return Compare(Capitals(a), Capitals(b));
       })},
      {"function SameText(A, B: string): Boolean",
       Native([](const Text& a, const Text& b) { return Capitals(a) == Capitals(b); })},
      {"function Chr(Code: Integer): Char", Native(Character)},
      {"function Ord(C: anything): Integer", Native([](const Value& value) -> Integer {
         if (const auto* flag = std::get_if<bool>(&value)) return *flag;
         if (!std::holds_alternative<Text>(value)) return AsInteger(value);
         const Text& text = AsText(value);
         if (text.empty()) throw ScriptError("Out of range");
         return text[0];
       })},
  };
  return lines;
}

}  // namespace station::pascal
