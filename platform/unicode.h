#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace station {

// Texts are UTF-8; UTF-16 exists on the wire, in exported functions and in a few stored digests.
// What is not well formed (a cut character, a lone surrogate) becomes U+FFFD, never an error.
std::u16string Utf8ToUtf16(std::string_view text);
std::string Utf16ToUtf8(std::u16string_view text);
std::string DecodeUtf16(std::string_view bytes, bool high_byte_first = false);
// The text of a file that begins with the byte order mark of UTF-16; nothing for others.
std::optional<std::string> DecodeMarkedUtf16(std::string_view file);

// The character that begins at `position`, which moves behind it. `position` must lie in the text.
char32_t NextCharacter(std::string_view text, std::size_t& position);
void AppendCharacter(std::string& text, char32_t character);

// Bytes that the first `count` characters of the text take: all of it when it has fewer.
std::size_t CharactersToBytes(std::string_view text, std::size_t count);
std::size_t CharacterCount(std::string_view text);

}  // namespace station
