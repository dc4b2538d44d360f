/*
 * Trims, cleans, searches, splits, parses and compares UTF-8 text for the rest of the program. The
 * public functions are thin layers over the helpers in the unnamed namespace: those walk a text
 * character by character with NextCharacter, which moves the position on, or byte by byte where
 * ASCII signs or whole patterns are looked for. Comparisons upper-case both texts and hand them to
 * an ICU collator. The collators, each built at its first use and then kept, are the only state
 * that outlives a call, so the functions can be called in any order. Numbers that can't be read
 * end in EConvertError or, in lists of codes, are skipped.
 */
#include "foundation/text.h"

#include <unicode/coll.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <optional>
#include <stdexcept>

#include "foundation/format_settings.h"
#include "foundation/log.h"
#include "platform/fold_case.h"
#include "platform/unicode.h"

namespace station {
namespace {

// The cast matters where char is signed: the bytes of "é" would be negative there and pass for
// blanks.
bool IsBlank(char c) {
  return static_cast<unsigned char>(c) <= ' ';
}
bool IsAsciiDigit(char c) {
  return c >= '0' && c <= '9';
}
bool IsAsciiUpper(char c) {
  return c >= 'A' && c <= 'Z';
}
bool IsAsciiLower(char c) {
  return c >= 'a' && c <= 'z';
}

// What users copy from a page or a letter comes with blanks that keep a line together, and with
// marks for direction and breaks that nobody sees. Joiners are part of the letter before them.
bool IsUnseen(char32_t c) {
  // All ASCII control characters count as unseen, #0 and line ends among them.
  if (c < 0x80) return c <= ' ';
  return u_isUWhiteSpace(static_cast<UChar32>(c)) || c == 0x00AD || c == 0x200B || c == 0x200E ||
         c == 0x200F || (c >= 0x202A && c <= 0x202E) || (c >= 0x2060 && c <= 0x2069) || c == 0xFEFF;
}

// Whether lines may break at the soft hyphen before the place, as within a word. Elsewhere, and in
// a mail address, it is a hyphen, as some PDFs write all.
bool IsBreak(std::string_view text, std::size_t place) {
  // Looking no further than this many bytes to either side keeps a long text with many soft
  // hyphens from being searched whole for each of them.
  constexpr std::size_t kLongestAddress = 254;
  std::size_t next = place;
  // Place is the offset just behind the soft hyphen. At the end of the text, or before anything
  // but a small letter, the hyphen is a real one.
  if (next >= text.size() || !u_islower(static_cast<UChar32>(NextCharacter(text, next)))) {
    return false;
  }
  const std::size_t before = std::min(place, kLongestAddress);
  const std::string_view near = text.substr(place - before, before + kLongestAddress);
  const std::string_view to_end_of_word = near.substr(0, near.find_first_of(" \r\n", before));
  // The word starts behind the last blank or line end before the place. Without one, find_last_of
  // gives npos, and npos + 1 wraps to 0, the start of the window.
  return to_end_of_word.find('@', to_end_of_word.find_last_of(" \r\n") + 1) == near.npos;
}

// The result points into the caller's text and must not outlive it.
std::string_view TrimView(std::string_view text) {
  // NextCharacter leaves the length of the first character in next, which has to return to 0
  // because remove_prefix moves the start of the view.
  for (std::size_t next = 0; !text.empty() && IsUnseen(NextCharacter(text, next)); next = 0) {
    text.remove_prefix(next);
  }
  while (!text.empty()) {
    // Steps back over continuation bytes (binary 10xxxxxx) to the byte that begins the last
    // character.
    std::size_t last = text.size() - 1;
    while (last > 0 && (text[last] & 0xC0) == 0x80) --last;
    std::size_t end = last;
    // The character must also reach the end of the text. In a blank followed by a stray
    // continuation byte, the step back lands on the blank, whose end is one byte short; the stray
    // byte then stays and trimming stops.
    if (!IsUnseen(NextCharacter(text, end)) || end != text.size()) break;
    text.remove_suffix(end - last);
  }
  return text;
}

// Most texts are ASCII, which needs no tables.
char32_t ToUpper(char32_t c) {
  // Maps one character to one, so "ß" remains as it is. FindIgnoringCase relies on this for both
  // the text and the pattern.
  if (c < 0x80) return IsAsciiLower(static_cast<char>(c)) ? c - 32 : c;
  return u_toupper(static_cast<UChar32>(c));
}
char32_t ToLower(char32_t c) {
  if (c < 0x80) return IsAsciiUpper(static_cast<char>(c)) ? c + 32 : c;
  return u_tolower(static_cast<UChar32>(c));
}

template <typename Map>
std::string MapCase(std::string_view text, Map map) {
  // ASCII keeps its length, so the leading ASCII part is overwritten in place in this copy.
  std::string result(text);
  std::size_t position = 0;
  for (; position < text.size() && static_cast<unsigned char>(text[position]) < 0x80; ++position) {
    result[position] = static_cast<char>(map(text[position]));
  }
  // From the first other character on, the mapped form may differ in length. The copy is cut there
  // and the rest appended: for "AbÖx" at offset 2.
  result.resize(position);
  while (position < text.size()) AppendCharacter(result, map(NextCharacter(text, position)));
  return result;
}

// Works on bytes. The predicates used with it accept ASCII only, so a character of several bytes
// is dropped whole and never leaves a fragment.
template <typename Predicate>
std::string Keep(std::string_view text, Predicate keeps) {
  std::string result;
  std::ranges::copy_if(text, std::back_inserter(result), keeps);
  return result;
}

template <typename Predicate>
bool AnyCharacter(std::string_view text, Predicate holds) {
  for (std::size_t position = 0; position < text.size();) {
    if (holds(NextCharacter(text, position))) return true;
  }
  return false;
}

bool IsDigit(char32_t c) {
  return u_isdigit(static_cast<UChar32>(c));
}
bool IsLetter(char32_t c) {
  return u_isalpha(static_cast<UChar32>(c));
}

// Gives nullopt for an empty text, a lone "$", a sign, a "0x" prefix and values beyond 32 bits.
std::optional<std::uint32_t> ParseHex(std::string_view text) {
  std::string_view digits = TrimView(text);
  if (digits.starts_with('$')) digits.remove_prefix(1);
  std::uint32_t value = 0;
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(digits.data(), end, value, 16);
  // Reading stops without an error at the first foreign character, as at the "G" of "1G", so the
  // stop has to be the end as well.
  if (error != std::errc() || stop != end) return std::nullopt;
  return value;
}

// The way through UTF-16 and back is what replaces ill-formed sequences. Only one byte order mark
// is dropped; a second stays in the text.
std::string DecodeUtf8(std::span<const std::byte> bytes) {
  std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
  return Utf16ToUtf8(Utf8ToUtf16(text));
}

// Byte range of a match, end exclusive. As built by default, it means that nothing was found.
struct Hit {
  std::size_t begin = std::string_view::npos;
  std::size_t end = 0;
};

Hit FindExact(std::string_view text, std::string_view pattern, std::size_t from) {
  const std::size_t begin = text.find(pattern, from);
  // After a miss, begin is npos and end has wrapped around, so callers must check begin before
  // they use end.
  return {begin, begin + pattern.size()};
}

// Letters may take more bytes in one case than in the other, so a hit has a length of its own.
Hit FindIgnoringCase(std::string_view text, std::u32string_view upper_pattern, std::size_t from) {
  // Tries a match at each character in turn. The pattern must come from UpperCharacters, as both
  // sides have to go through the same ToUpper.
  for (std::size_t next = from; next < text.size();) {
    const std::size_t begin = next;
    std::size_t end = begin;
    std::size_t matched = 0;
    while (matched < upper_pattern.size() && end < text.size() &&
           ToUpper(NextCharacter(text, end)) == upper_pattern[matched]) {
      ++matched;
    }
    if (matched == upper_pattern.size()) return {begin, end};
    NextCharacter(text, next);
  }
  return {};
}

std::u32string UpperCharacters(std::string_view text) {
  std::u32string result;
  for (std::size_t position = 0; position < text.size();) {
    result += ToUpper(NextCharacter(text, position));
  }
  return result;
}

std::unique_ptr<icu::Collator> MakeCollator(const icu::Locale& locale,
                                            icu::Collator::ECollationStrength strength) {
  UErrorCode status = U_ZERO_ERROR;
  std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(locale, status));
  // A locale without rules of its own is no failure: ICU falls back to the root collation and
  // reports just a warning.
  if (U_FAILURE(status)) {
    throw std::runtime_error(std::string("No collation for locale ") + locale.getName() + ": " +
                             u_errorName(status));
  }
  collator->setStrength(strength);
  // In Thai, "1.2" would be the same as "12" otherwise.
  collator->setAttribute(UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, status);
  return collator;
}

// ICU's results are -1, 0 and 1, which the public comparisons pass on. The texts go in with their
// lengths and need no terminator.
int Compare(const icu::Collator& collator, std::string_view a, std::string_view b) {
  UErrorCode status = U_ZERO_ERROR;
  return collator.compareUTF8({a.data(), static_cast<int32_t>(a.size())},
                              {b.data(), static_cast<int32_t>(b.size())}, status);
}

// Upper-cased texts in the collator's full strength: a weaker one would also take the two Japanese
// syllabaries, or wide and narrow letters, for the same.
int CompareIgnoringCase(const icu::Collator& collator, std::string_view a, std::string_view b) {
  // Equal bytes spare the upper-casing and the collation.
  return a == b ? 0 : Compare(collator, ZRUpperCase(a), ZRUpperCase(b));
}

}  // namespace

std::string Trim(std::string_view text) {
  return std::string(TrimView(text));
}

std::string AsTyped(std::string_view text) {
  constexpr char32_t kWideBlank = 0x3000;  // is typed in Japanese
  // Composing comes first, so that a letter and its separate mark are judged and copied as one
  // character.
  const std::string composed = ComposeLetters(text);
  std::string typed;
  for (std::size_t next = 0; next < composed.size();) {
    const char32_t c = NextCharacter(composed, next);
    // NextCharacter has already moved next behind c, which is the place IsBreak expects. "Smith"
    // and "Jones" joined by a soft hyphen become "Smith-Jones", as "J" is no small letter; in
    // "cooperate" with one after "co", it matches no branch and disappears.
    if (c == 0x2010 || c == 0x2011 || (c == 0x00AD && !IsBreak(composed, next))) {
      typed += '-';
    } else if (c < 0x80 || c == kWideBlank || !IsUnseen(c)) {
      // ASCII passes unchanged, tabs and line ends included, although IsUnseen holds for them.
      AppendCharacter(typed, c);
    } else if (u_isUWhiteSpace(static_cast<UChar32>(c))) {
      // Other white space, such as the no-break space, becomes a plain blank; unseen characters
      // that are no white space are left out.
      typed += ' ';
    }
  }
  return typed;
}

std::string FastStringReplace(std::string_view text, std::string_view old_pattern,
                              std::string_view new_pattern, ReplaceFlags flags) {
  // An empty pattern would be found at the same place again and again, and the loop below would
  // not end.
  if (old_pattern.empty()) return std::string(text);
  // A pattern without letters that have two cases, such as "-", takes the plain search.
  const bool any_case = flags.ignore_case && ZRUpperCase(old_pattern) != ZRLowerCase(old_pattern);
  const std::u32string upper_pattern = any_case ? UpperCharacters(old_pattern) : std::u32string();

  std::vector<Hit> hits;
  std::size_t replaced = 0;
  for (std::size_t from = 0;;) {
    const Hit hit =
        any_case ? FindIgnoringCase(text, upper_pattern, from) : FindExact(text, old_pattern, from);
    if (hit.begin == std::string_view::npos) break;
    hits.push_back(hit);
    replaced += hit.end - hit.begin;
    // The search goes on behind the hit in the original text, so what a replacement brings in is
    // never searched.
    from = hit.end;
    if (!flags.replace_all) break;
  }

  std::string result;
  // The exact final size: replacing both "-" in "a-b-c" by "::" gives 5 - 2 + 2 * 2 = 7 bytes.
  result.reserve(text.size() - replaced + hits.size() * new_pattern.size());
  std::size_t copied = 0;
  for (const Hit& hit : hits) {
    result.append(text, copied, hit.begin - copied).append(new_pattern);
    copied = hit.end;
  }
  return result.append(text, copied);
}

// Trimming comes before the cut, so the result may still end with a blank: "ab cd" cut to 3 is "ab
// ".
std::string TrimAndTruncate(std::string_view text, std::size_t count) {
  const std::string_view trimmed = TrimView(text);
  return std::string(trimmed.substr(0, CharactersToBytes(trimmed, count)));
}

std::string TrimAndKeepRight(std::string_view text, std::size_t count) {
  const std::string_view trimmed = TrimView(text);
  const std::size_t length = CharacterCount(trimmed);
  // The comparison keeps the unsigned difference from wrapping for short texts. For "Station" and
  // a count of 3, the first 7 - 3 = 4 characters go and "ion" is left.
  return std::string(
      trimmed.substr(length > count ? CharactersToBytes(trimmed, length - count) : 0));
}

std::string TrimAndCopyBefore(std::string_view text, std::string_view separator) {
  const std::string_view trimmed = TrimView(text);
  // An empty separator would be found at offset 0 and leave nothing, so it counts as absent.
  // Blanks just before a separator stay.
  return std::string(separator.empty() ? trimmed : trimmed.substr(0, trimmed.find(separator)));
}

std::string IncludeTrailingSlash(std::string_view text) {
  std::string result(text);
  // An empty text stays empty, as a slash alone would name the root.
  if (!result.empty() && result.back() != '/') result += '/';
  return result;
}

std::string RenameNameValuePair(std::string_view pair, std::string_view new_name) {
  const std::size_t equals = pair.find('=');
  // A text that begins with "=" has no name to replace and also stays as it is. Only the first "="
  // counts: "Old=a=b" becomes "New=a=b".
  if (equals == std::string_view::npos || equals == 0) return std::string(pair);
  return std::string(new_name).append(pair.substr(equals));
}

std::string ReplaceNullChars(std::string_view text, char new_char) {
  std::string result(text);
  std::ranges::replace(result, '\0', new_char);
  return result;
}

void RemoveCharsInSet(std::string& text, const std::bitset<256>& chars) {
  std::size_t kept = 0;
  for (std::size_t position = 0; position < text.size();) {
    const std::size_t begin = position;
    const char32_t character = NextCharacter(text, position);
    // The set is indexed by character code, not by byte: "é" is looked up as 233 though it takes
    // two bytes. The range check must come first, since the bitset's [] has none.
    if (character < 256 && chars[character]) continue;
    // Moves the kept character down over the gaps. Kept never passes begin, so nothing is
    // overwritten before it has been read.
    std::copy(text.begin() + begin, text.begin() + position, text.begin() + kept);
    kept += position - begin;
  }
  text.resize(kept);
}

// Differs from rfind where hits overlap: "aa" in "aaa" is found at 0, and the scan goes on at 2,
// whereas rfind gives 1.
std::size_t LastPos(std::string_view text, std::string_view pattern) {
  std::size_t last = std::string_view::npos;
  if (pattern.empty()) return last;
  for (std::size_t hit = text.find(pattern); hit != std::string_view::npos;
       hit = text.find(pattern, hit + pattern.size())) {
    last = hit;
  }
  return last;
}

DelimitedToken ExtractDelimitedToken(std::string_view text, std::string_view delimiter,
                                     std::size_t offset) {
  std::size_t open = text.find(delimiter, offset);
  while (open != std::string_view::npos) {
    const std::size_t close = text.find(delimiter, open + 1);
    if (close == std::string_view::npos) break;
    // After a blank, the closing delimiter is tried as the next opening one. In "5% of %NAME%" the
    // pair at 1 and 6 is passed over, and the pair at 6 and 11 gives "NAME" with position 6.
    if (text.substr(open, close - open).find(' ') == std::string_view::npos) {
      const std::size_t begin = open + delimiter.size();
      // A longer delimiter can be found again overlapping the opening one, which max turns into an
      // empty token. Adjacent delimiters give an empty token too, so position, not token, tells
      // whether there was one.
      return {std::string(text.substr(begin, std::max(begin, close) - begin)), open};
    }
    open = close;
  }
  return {};
}

TrailingNumber SplitTrailingNumber(std::string_view text) {
  // The size of the text stands for "no run of digits open". In "A1B12" the run at 1 is given up
  // at "B" and a new one begins at 3, which gives "A1B" and 12.
  std::size_t digits = text.size();
  for (std::size_t position = 0; position < text.size();) {
    const std::size_t begin = position;
    if (!IsDigit(NextCharacter(text, position))) {
      digits = text.size();
    } else if (digits == text.size()) {
      digits = begin;
    }
  }
  TrailingNumber result{std::string(text.substr(0, digits))};
  if (digits == text.size()) return result;
  const char* end = text.data() + text.size();
  const auto [stop, error] = std::from_chars(text.data() + digits, end, result.number);
  // IsDigit takes digits of every script but from_chars only 0 to 9, so others at the end throw,
  // as does a number above 2147483647.
  if (error != std::errc() || stop != end) {
    throw EConvertError("'" + std::string(text.substr(digits)) + "' is not a valid integer value");
  }
  return result;
}

std::vector<std::string> SplitDelimitedText(std::string_view text, char delimiter) {
  std::vector<std::string> parts;
  // An empty text has no parts at all, not one empty part.
  for (std::size_t i = 0; i < text.size();) {
    std::string part;
    if (text[i] == '"') {
      while (++i < text.size()) {
        // Steps past the quote and looks at what follows: a second quote is added once and reading
        // goes on, anything else ends the part. A part whose quote is never closed runs to the end
        // of the text.
        if (text[i] == '"' && (++i == text.size() || text[i] != '"')) break;
        part += text[i];
      }
    } else {
      const std::size_t end = std::min(text.find(delimiter, i), text.size());
      part = text.substr(i, end - i);
      i = end;
    }
    parts.push_back(std::move(part));
    // A delimiter at the very end is followed by one more, empty part: "a," gives "a" and "". Text
    // right behind a closing quote starts a part of its own.
    if (i < text.size() && text[i] == delimiter && ++i == text.size()) parts.emplace_back();
  }
  return parts;
}

std::vector<std::string> ParseTextForWords(std::string_view text) {
  return SplitDelimitedText(text, ' ');
}

std::string GetNthNonEmptyString(std::span<const std::string> list, int n) {
  for (const std::string& text : list) {
    // Empty texts don't lower n, because the count is evaluated only after the first test. With n
    // at 0 or below, nothing is found.
    if (!text.empty() && --n == 0) return text;
  }
  return {};
}

ParenthesizedExpression ParseParenthesizedExpression(std::string_view expression) {
  ParenthesizedExpression result;
  const std::size_t open = expression.find_first_of("('");
  if (open == std::string_view::npos || expression[open] == '\'') return result;
  // The whole text before the parenthesis has to be NOT, in any case and with blanks around it; "A
  // AND NOT (" doesn't count.
  result.is_not = ZRUpperCase(TrimView(expression.substr(0, open))) == "NOT";
  int depth = 0;
  bool in_literal = false;  // a doubled quote leaves the literal and enters it again
  for (std::size_t i = open; i < expression.size(); ++i) {
    const char c = expression[i];
    if (c == '\'') in_literal = !in_literal;
    if (in_literal) continue;
    if (c == '(') ++depth;
    // Finds the partner of the first parenthesis. In "(x = ')') AND y" the one at 6 is in a
    // literal, so the group closes at 8 and inner is "x = ')'". If none closes it, inner stays
    // empty and close npos, while is_not may be set.
    if (c == ')' && --depth == 0) {
      result.inner = expression.substr(open + 1, i - open - 1);
      result.close = i;
      break;
    }
  }
  return result;
}

bool ContainsDigit(std::string_view text) {
  return AnyCharacter(text, IsDigit);
}
bool ContainsLetter(std::string_view text) {
  return AnyCharacter(text, IsLetter);
}
bool HasLetterDigitAndSymbol(std::string_view text) {
  // Everything that is neither digit nor letter is a symbol here, a blank included.
  return ContainsDigit(text) && ContainsLetter(text) &&
         AnyCharacter(text, [](char32_t c) { return !IsDigit(c) && !IsLetter(c); });
}

std::string ExtractDigits(std::string_view text) {
  return Keep(text, IsAsciiDigit);
}

std::string KeepAlphaNumericAndPercent(std::string_view text) {
  return Keep(text, [](char c) {
    return IsAsciiDigit(c) || IsAsciiUpper(c) || IsAsciiLower(c) || c == '%';
  });
}

std::string ExtractAlphaNumericUpper(std::string_view text) {
  return Keep(ZRUpperCase(text), [](char c) { return IsAsciiDigit(c) || IsAsciiUpper(c); });
}

std::int32_t HexCodeToInt(std::string_view text) {
  const std::optional<std::uint32_t> value = ParseHex(text);
  if (!value) throw EConvertError("'" + std::string(text) + "' is not a valid hexadecimal value");
  // Eight digits fill all 32 bits, so values from 80000000 on turn negative: "FFFFFFFF" is -1.
  return static_cast<std::int32_t>(*value);
}

std::string HexCodeListToString(std::string_view codes, char delimiter) {
  std::string list(codes);
  // Codes may thus be separated by blanks as well. Runs of separators make empty items, which
  // ParseHex rejects and the loop skips.
  std::ranges::replace_if(list, IsBlank, delimiter);
  std::u16string result;
  for (const std::string& item : SplitDelimitedText(list, delimiter)) {
    // Codes are collected as UTF-16 units before the conversion, so that two surrogates in a row,
    // as "D83D\DE00", make one character.
    if (const auto code = ParseHex(item)) result += static_cast<char16_t>(*code);
  }
  return Trim(Utf16ToUtf8(result));
}

std::string ZRUpperCase(std::string_view text) {
  return FoldCase(text);
}
std::string ZRLowerCase(std::string_view text) {
  return MapCase(text, [](char32_t c) { return ToLower(c); });
}

int CompareTextInvariant(std::string_view a, std::string_view b) {
  static const auto collator = MakeCollator(icu::Locale::getRoot(), icu::Collator::TERTIARY);
  return CompareIgnoringCase(*collator, a, b);
}

int ZRCompareText(std::string_view a, std::string_view b) {
  // The user's locale is read at the first call; a later change has no effect on this collator.
  // Should MakeCollator throw, the next call tries again.
  static const auto collator =
      MakeCollator(icu::Locale(UserLocaleName().c_str()), icu::Collator::TERTIARY);
  return CompareIgnoringCase(*collator, a, b);
}

int CompareTextIgnoreAccents(std::string_view a, std::string_view b) {
  // All stations have to agree on who is who, as the database does. In Turkish, "SMITH" wouldn't be
  // "Smith", and in Swedish "Müller" not "MULLER".
  static const auto collator = MakeCollator(icu::Locale::getRoot(), icu::Collator::PRIMARY);
  // At primary strength only base letters count, so "José" and "JOSE" give 0.
  return CompareIgnoringCase(*collator, a, b);
}

// Not transitive: "Müller" matches both "MULLER" and "MUELLER", but those two don't match each
// other. It therefore can't serve as the equality of a sorted list or a map.
bool IsSpelledAlike(std::string_view a, std::string_view b) {
  const auto without_marks = [](const icu::Locale& locale) {
    auto collator = MakeCollator(locale, icu::Collator::PRIMARY);
    UErrorCode status = U_ZERO_ERROR;
    // Shifted handling makes blanks, punctuation and symbols weigh nothing at this strength, which
    // is how "O'Brien" equals "OBRIEN".
    collator->setAttribute(UCOL_ALTERNATE_HANDLING, UCOL_SHIFTED, status);
    collator->setMaxVariable(UCOL_REORDER_CODE_SYMBOL, status);  // such as "´"
    return collator;
  };
  static const auto plain = without_marks(icu::Locale::getRoot());
  static const auto umlauts = without_marks(icu::Locale("de@collation=phonebook"));
  const auto with_pairs = [](std::string_view name) {  // no collation has all of them
    // Upper-casing must come first, as kLetterPairs holds capital letters only.
    std::string text = ZRUpperCase(name);
    for (const auto& [letter, pair] : kLetterPairs) {
      text = FastStringReplace(text, letter, pair, {.replace_all = true});
    }
    return text;
  };
  // The first comparison accepts names with their marks left off, the second those with letters
  // written as two: "Nørgaard" and "NOERGAARD" both become "NOERGAARD".
  return CompareIgnoringCase(*plain, a, b) == 0 ||
         CompareIgnoringCase(*umlauts, with_pairs(a), with_pairs(b)) == 0;
}

std::string UTF8BytesToString(std::span<const std::byte> bytes) {
  std::string text = DecodeUtf8(bytes);
  // Done after decoding, on well-formed text, where a zero byte can only be the character #0.
  // GetStringFromUTF8MemoryStream keeps these characters.
  std::erase(text, '\0');
  return text;
}

std::string GetStringFromUTF8MemoryStream(std::span<const std::byte> stream) {
  LogMsgFmt("GetStringFromUTF8MemoryStream - DocumentSize %d bytes", stream.size());
  return DecodeUtf8(stream);
}

}  // namespace station
