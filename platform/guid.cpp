/*
 * Makes random GUIDs and converts them from and to text. The bytes are kept in memory order, and
 * reading and writing go through the same table, so that a text read and written again names the
 * same GUID.
 */
#include "platform/guid.h"

#include <fmt/format.h>
#include <openssl/rand.h>

#include <stdexcept>

namespace station {
namespace {

// Where the bytes of a GUID stand in its text, by pairs of digits.
constexpr std::size_t kOrder[16] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};

int DigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}

}  // namespace

Guid Guid::New() {
  Guid guid;
  if (RAND_bytes(guid.bytes.data(), static_cast<int>(guid.bytes.size())) != 1) {
    throw std::runtime_error("No random numbers for a GUID");
  }
  // Version 4, random. The third group is little-endian, so its first digit is in byte 7: 0xAB
  // becomes 0x4B.
  guid.bytes[7] = (guid.bytes[7] & 0x0F) | 0x40;
  // The variant: the top two bits become 10, so the fourth group begins with 8, 9, A or B.
  guid.bytes[8] = (guid.bytes[8] & 0x3F) | 0x80;
  return guid;
}

std::optional<Guid> Guid::FromText(std::string_view text) {
  if (text.size() == 38 && text.front() == '{' && text.back() == '}') text = text.substr(1, 36);
  if (text.size() != 36) return std::nullopt;
  Guid guid;
  std::size_t pair = 0;
  for (std::size_t i = 0; i < text.size();) {
    // The groups between the dashes have even lengths, so a pair of digits never straddles a dash
    // or runs past the end.
    if (i == 8 || i == 13 || i == 18 || i == 23) {
      if (text[i++] != '-') return std::nullopt;
      continue;
    }
    const int high = DigitValue(text[i++]);
    const int low = DigitValue(text[i++]);
    if (high < 0 || low < 0) return std::nullopt;
    guid.bytes[kOrder[pair++]] = static_cast<std::uint8_t>(high << 4 | low);
  }
  return guid;
}

std::string Guid::Text() const {
  std::string text = "{";
  for (std::size_t pair = 0; pair < bytes.size(); ++pair) {
    if (pair == 4 || pair == 6 || pair == 8 || pair == 10) text += '-';
    fmt::format_to(std::back_inserter(text), "{:02X}", bytes[kOrder[pair]]);
  }
  return text + '}';
}

}  // namespace station
