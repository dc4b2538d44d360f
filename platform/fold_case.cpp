#include "platform/fold_case.h"

#include <unicode/uchar.h>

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
    AppendCharacter(folded, u_toupper(static_cast<UChar32>(NextCharacter(text, position))));
  }
  return folded;
}

bool SameText(std::string_view a, std::string_view b) {
  return FoldCase(a) == FoldCase(b);
}

}  // namespace station
