#include "platform/unicode.h"

#include <algorithm>
#include <cstdint>

namespace station {
namespace {

constexpr char32_t kReplacement = 0xFFFD;

bool IsContinuation(char byte) {
  return (static_cast<unsigned char>(byte) & 0xC0) == 0x80;
}
bool IsAscii(char byte) {
  return static_cast<unsigned char>(byte) < 0x80;
}

}  // namespace

char32_t NextCharacter(std::string_view text, std::size_t& position) {
  const auto first = static_cast<unsigned char>(text[position++]);
  if (first < 0x80) return first;
  // Number of continuation bytes and the smallest character that may take so many: shorter texts
  // written long are a known way around checks.
  const int more = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
  constexpr char32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};
  if (first < 0xC2 || first > 0xF4) return kReplacement;
  char32_t character = first & (0x3F >> more);
  std::size_t end = position;
  for (int i = 0; i < more; ++i, ++end) {
    if (end == text.size() || !IsContinuation(text[end])) {
      position = end;
      return kReplacement;
    }
    character = character << 6 | (static_cast<unsigned char>(text[end]) & 0x3F);
  }
  position = end;
  const bool surrogate = character >= 0xD800 && character < 0xE000;
  return surrogate || character < kSmallest[more] || character > 0x10FFFF ? kReplacement
                                                                          : character;
}

void AppendCharacter(std::string& text, char32_t character) {
  const auto tail = [character](int shift) {
    return static_cast<char>(0x80 | (character >> shift & 0x3F));
  };
  if (character < 0x80) {
    text += static_cast<char>(character);
  } else if (character < 0x800) {
    text.append({static_cast<char>(0xC0 | character >> 6), tail(0)});
  } else if (character < 0x10000) {
    text.append({static_cast<char>(0xE0 | character >> 12), tail(6), tail(0)});
  } else {
    text.append({static_cast<char>(0xF0 | character >> 18), tail(12), tail(6), tail(0)});
  }
}

std::u16string Utf8ToUtf16(std::string_view text) {
  // No character takes more UTF-16 units than UTF-8 bytes.
  std::u16string result(text.size(), u'\0');
  char16_t* out = result.data();
  for (std::size_t position = 0; position < text.size();) {
    if (IsAscii(text[position])) {
      *out++ = static_cast<char16_t>(text[position++]);
      continue;
    }
    const char32_t character = NextCharacter(text, position);
    if (character < 0x10000) {
      *out++ = static_cast<char16_t>(character);
    } else {
      *out++ = static_cast<char16_t>(0xD7C0 + (character >> 10));
      *out++ = static_cast<char16_t>(0xDC00 | (character & 0x3FF));
    }
  }
  result.resize(out - result.data());
  return result;
}

std::string Utf16ToUtf8(std::u16string_view text) {
  std::string result;
  result.reserve(text.size() + text.size() / 8);
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t character = text[i];
    if (character >= 0xD800 && character < 0xE000) {
      const bool pair =
          character < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
      character = pair ? 0x10000 + ((character & 0x3FF) << 10 | (text[++i] & 0x3FF)) : kReplacement;
    }
    AppendCharacter(result, character);
  }
  return result;
}

std::string DecodeUtf16(std::string_view bytes, bool high_byte_first) {
  std::u16string units(bytes.size() / 2, u'\0');
  for (std::size_t i = 0; i < units.size(); ++i) {
    const auto first = static_cast<std::uint8_t>(bytes[2 * i]);
    const auto second = static_cast<std::uint8_t>(bytes[2 * i + 1]);
    units[i] = static_cast<char16_t>(high_byte_first ? first << 8 | second : second << 8 | first);
  }
  return Utf16ToUtf8(units);
}

std::optional<std::string> DecodeMarkedUtf16(std::string_view file) {
  const bool high_byte_first = file.starts_with("\xFE\xFF");
  if (!high_byte_first && !file.starts_with("\xFF\xFE")) return std::nullopt;
  return DecodeUtf16(file.substr(2), high_byte_first);
}

std::size_t CharactersToBytes(std::string_view text, std::size_t count) {
  std::size_t position = 0;
  while (position < text.size() && count-- > 0) NextCharacter(text, position);
  return position;
}

std::size_t CharacterCount(std::string_view text) {
  return std::count_if(text.begin(), text.end(), [](char byte) { return !IsContinuation(byte); });
}

}  // namespace station
