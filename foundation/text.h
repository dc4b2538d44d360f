#pragma once

#include <bitset>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/convert_error.h"

namespace station {

// What std::string, <algorithm> and Boost.StringAlgo do not give. Texts are UTF-8; counts are
// characters; positions are byte offsets as std::string takes them, npos where nothing was found.

// Without the blanks and control characters at both ends.
std::string Trim(std::string_view text);
// What somebody has copied from a page, a letter or a PDF as it would be typed: letters with their
// marks as one character each, plain blanks and hyphens, and nothing that can't be seen.
std::string AsTyped(std::string_view text);

struct ReplaceFlags {
  bool replace_all = false;
  bool ignore_case = false;
};
// Replaces the first occurrence, or every one from left to right.
std::string FastStringReplace(std::string_view text, std::string_view old_pattern,
                              std::string_view new_pattern, ReplaceFlags flags = {});

// Trimmed, then cut to the first or the last `count` characters: how texts fit their columns.
std::string TrimAndTruncate(std::string_view text, std::size_t count);
std::string TrimAndKeepRight(std::string_view text, std::size_t count);
// Trimmed, then cut before the separator where it occurs.
std::string TrimAndCopyBefore(std::string_view text, std::string_view separator);

std::string IncludeTrailingSlash(std::string_view text);
// "Old=value" becomes "New=value"; a text without "=" stays as it is.
std::string RenameNameValuePair(std::string_view pair, std::string_view new_name);
std::string ReplaceNullChars(std::string_view text, char new_char);
// Characters above 255 always stay.
void RemoveCharsInSet(std::string& text, const std::bitset<256>& chars);

// Last occurrence in a scan from the left whose hits do not overlap.
std::size_t LastPos(std::string_view text, std::string_view pattern);

struct DelimitedToken {
  std::string token;
  std::size_t position = std::string::npos;  // of the opening delimiter
};
// The next "%NAME%" in a text, for the delimiter "%". Two delimiters with a blank between them
// enclose no token.
DelimitedToken ExtractDelimitedToken(std::string_view text, std::string_view delimiter,
                                     std::size_t offset = 0);

struct TrailingNumber {
  std::string head;
  int number = -1;  // without digits at the end
};
// "WORD12" is "WORD" and 12. Throws EConvertError when the digits are no 32-bit number.
TrailingNumber SplitTrailingNumber(std::string_view text);

// Parts between delimiters, empty ones included. A part that begins with a double quote runs to
// the closing one, and a doubled quote in it stands for one.
std::vector<std::string> SplitDelimitedText(std::string_view text, char delimiter);
// Parts between single blanks.
std::vector<std::string> ParseTextForWords(std::string_view text);
// Counts from 1; empty when the list has fewer texts that are not empty.
std::string GetNthNonEmptyString(std::span<const std::string> list, int n);

struct ParenthesizedExpression {
  std::string inner;
  bool is_not = false;                    // nothing but NOT stands before it
  std::size_t close = std::string::npos;  // of the closing parenthesis
};
// First parenthesized group of a criteria expression. Parentheses in quoted literals do not count,
// and an expression that has a literal before its first parenthesis has no group.
ParenthesizedExpression ParseParenthesizedExpression(std::string_view expression);

// Digits and letters of any script.
bool ContainsDigit(std::string_view text);
bool ContainsLetter(std::string_view text);
// What a strong password holds.
bool HasLetterDigitAndSymbol(std::string_view text);

// Only 0 to 9; only A to Z, a to z, 0 to 9 and %; upper-cased, then only A to Z and 0 to 9.
std::string ExtractDigits(std::string_view text);
std::string KeepAlphaNumericAndPercent(std::string_view text);
std::string ExtractAlphaNumericUpper(std::string_view text);

// Reads "1F", "$1F" and blanks around them; throws EConvertError on anything else.
std::int32_t HexCodeToInt(std::string_view text);
// The characters whose codes a list names, as "0041\0042"; items that are no codes are skipped.
std::string HexCodeListToString(std::string_view codes, char delimiter);

// Case mapping of every script, the same in every locale, character by character.
std::string ZRUpperCase(std::string_view text);
std::string ZRLowerCase(std::string_view text);

// -1, 0 or 1, ignoring case: in the order that every station shares, in that of the user's locale,
// and for names, in the shared order without regard to accents.
int CompareTextInvariant(std::string_view a, std::string_view b);
int ZRCompareText(std::string_view a, std::string_view b);
int CompareTextIgnoreAccents(std::string_view a, std::string_view b);
// Whether two names may be one that a device has written without the letters or marks that it
// lacks: "O'Brien" and "OBRIEN", "Müller" and "MUELLER".
bool IsSpelledAlike(std::string_view a, std::string_view b);

// Letters that devices and people who lack them write as two: "NOERGAARD" for "Nørgaard". Some
// write the first of the two alone.
struct LetterPair {
  const char *Letter, *Pair;
};
inline constexpr LetterPair kLetterPairs[] = {{"Ä", "AE"}, {"Ö", "OE"}, {"Ü", "UE"}, {"Ø", "OE"},
                                              {"Å", "AA"}, {"Đ", "DJ"}, {"Þ", "TH"}};

// Text of bytes that came from outside: a leading byte order mark is skipped and what is not
// well formed replaced. The first also drops every #0.
std::string UTF8BytesToString(std::span<const std::byte> bytes);
std::string GetStringFromUTF8MemoryStream(std::span<const std::byte> stream);

}  // namespace station
