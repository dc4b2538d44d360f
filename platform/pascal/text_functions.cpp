#include <unicode/uchar.h>

#include <algorithm>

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

// `kLast`: characters above it stay as they are.
template <auto ChangeSize, char16_t kLast = 0xFFFF>
Text InSize(Text text) {
  for (char16_t& c : text) c = c <= kLast ? static_cast<char16_t>(ChangeSize(c)) : c;
  return text;
}

// Texts that are alike nearly everywhere take long, and the clock goes on.
std::size_t Find(const Text& text, const Text& part, std::size_t from) {
  for (; (from = text.find(part[0], from)) != Text::npos; ++from) {
    if (text.compare(from, part.size(), part) == 0) return from;
    Budget::CheckTime();
  }
  return from;
}

// In one pass: a text may hold millions of what is replaced.
Text Replaced(const Text& text, const Text& old, const Text& by) {
  if (old.empty()) return text;
  Text result;
  std::size_t from = 0;
  for (std::size_t at; (at = Find(text, old, from)) != Text::npos; from = at + old.size()) {
    result.append(text, from, at - from).append(by);
  }
  return result.append(text, from);
}

Text Repeated(const Text& character, Integer count) {
  return Text(std::max<Integer>(count, 0), character.empty() ? u' ' : character[0]);
}
// So many characters long at least.
Function Padded(char16_t with, bool at_end) {
  return Native([with, at_end](const Text& text, Integer size) {
    const Text padding = Repeated(Text(1, with), size - static_cast<Integer>(text.size()));
    return Text(at_end ? text + padding : padding + text);
  });
}

char16_t& CharacterAt(Text& text, Integer index) {
  if (index < 1 || index > static_cast<Integer>(text.size())) throw ScriptError("Out of range");
  return text[index - 1];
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

// Lists are sorted and searched by them, which may take long.
Text Capitals(Text text) {
  Budget::CheckTime();
  return InSize<u_toupper>(std::move(text));
}

std::span<const Library::Line> TextFunctions() {
  static const Library::Line lines[] = {
      {"function Length(Value: anything): Integer",
       Native([](const Value& value) -> Integer { return Size(value); })},
      {"function GetArrayLength(Value: anything): Integer",
       Native([](const Value& value) -> Integer { return Size(value); })},
      {"procedure RaiseException(Kind: TIFException; Message: string)",
       Native([](Integer, const Text& message) { throw ScriptError(ToUtf8(message)); })},
      {"function ExceptionToString(Kind: TIFException; Message: string): string",
       Native([](Integer, const Text& message) { return message; })},
      {"function Copy(S: string; Index: Integer; Count: ?Integer): string",
       Native([](const Text& text, Integer index, std::optional<Integer> count) {
         const auto [first, size] = Range(text, index, count.value_or(INT32_MAX));
         return Text(text, first, size);
       })},
      {"function Pos(Part, S: string): Integer",
       Native([](const Text& part, const Text& text) -> Integer {
         return part.empty() ? 0 : Find(text, part, 0) + 1;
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
      {"function StringOfChar(C: Char; Count: Integer): string", Native(Repeated)},
      {"function Replicate(C: Char; Count: Integer): string", Native(Repeated)},
      {"function PadL(S: string; Size: Integer): string", Padded(u' ', /*at_end=*/false)},
      {"function PadR(S: string; Size: Integer): string", Padded(u' ', /*at_end=*/true)},
      {"function PadZ(S: string; Size: Integer): string", Padded(u'0', /*at_end=*/false)},
      {"function StrGet(var S: string; Index: Integer): Char",
       Native([](Text& text, Integer index) { return Text(1, CharacterAt(text, index)); })},
      {"procedure StrSet(C: Char; Index: Integer; var S: string)",
       Native([](const Text& character, Integer index, Text& text) {
         CharacterAt(text, index) = character.empty() ? u' ' : character[0];
       })},
      {"function UpperCase(S: string): string", Native(InSize<u_toupper, u'z'>)},
      {"function AnsiUpperCase(S: string): string", Native(Capitals)},
      {"function LowerCase(S: string): string", Native(InSize<u_tolower, u'Z'>)},
      {"function AnsiLowerCase(S: string): string", Native(InSize<u_tolower>)},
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
