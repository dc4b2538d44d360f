/*
 * Brings UTF-8 text into forms that can be compared or stored: capitals, or letters composed with
 * their marks. Both ways spare plain ASCII the Unicode tables and otherwise go character by
 * character.
 */
#include "platform/fold_case.h"

#include <unicode/normalizer2.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "platform/unicode.h"

namespace station {

std::string FoldCase(std::string_view text) {
  std::string folded(text);
  std::size_t position = 0;
  for (; position < text.size() && static_cast<unsigned char>(text[position]) < 0x80; ++position) {
    const char c = text[position];
    if (c >= 'a' && c <= 'z') folded[position] = static_cast<char>(c - 'a' + 'A');
  }
  folded.resize(position);  // most texts are ASCII, which needs no tables
  while (position < text.size()) {
    // This maps one character to one, so "straße" becomes "STRAßE" and not "STRASSE".
    // NextCharacter moves the position on, which ends the loop.
    AppendCharacter(folded, u_toupper(static_cast<UChar32>(NextCharacter(text, position))));
  }
  return folded;
}

std::string ComposeLetters(std::string_view text) {
  if (std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; })) {
    return std::string(text);
  }
  UErrorCode status = U_ZERO_ERROR;
  static const icu::Normalizer2* const letters = icu::Normalizer2::getNFCInstance(status);
  std::string composed;
  for (std::size_t next = 0; next < text.size();) {
    char32_t letter = NextCharacter(text, next);
    // Only a pair that composes moves `next` on. With "o", U+0308, "x" the first two become "ö";
    // "x" doesn't compose with it, so it is read again as the next letter.
    for (std::size_t behind = next; behind < text.size(); next = behind) {
      const UChar32 pair = letters->composePair(static_cast<UChar32>(letter),
                                                static_cast<UChar32>(NextCharacter(text, behind)));
      if (pair < 0) break;
      letter = static_cast<char32_t>(pair);
    }
    AppendCharacter(composed, letter);
  }
  return composed;
}

bool SameText(std::string_view a, std::string_view b) {
  return FoldCase(a) == FoldCase(b);
}

}  // namespace station
