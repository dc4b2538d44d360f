#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <string_view>

namespace station {

// Most texts of a message are plain ASCII. These two turn them into UTF-16 and back, eight letters
// at a time. They give false for any other text; what they wrote is worthless then.

namespace ascii {

using Letters4 = std::uint8_t __attribute__((vector_size(4)));
using Letters8 = std::uint8_t __attribute__((vector_size(8)));
using Units4 = std::uint16_t __attribute__((vector_size(8)));
using Units8 = std::uint16_t __attribute__((vector_size(16)));

// Converts `length` elements block by block and gives all bits that it met. The last block may
// repeat the end of the one before, so there must be enough for one.
template <class From, class To>
std::uint64_t ConvertBlocks(const void* from, std::size_t length, void* to) {
  constexpr std::size_t count = std::min(sizeof(From), sizeof(To));
  From all{};
  for (std::size_t done = 0; done < length; done += count) {
    const std::size_t at = std::min(done, length - count);
    From block;
    std::memcpy(&block, static_cast<const char*>(from) + at * (sizeof block / count), sizeof block);
    all |= block;
    const To converted = __builtin_convertvector(block, To);
    std::memcpy(static_cast<char*>(to) + at * (sizeof converted / count), &converted,
                sizeof converted);
  }
  std::uint64_t bits[(sizeof all + 7) / 8] = {};
  std::memcpy(bits, &all, sizeof all);
  return bits[0] | bits[std::size(bits) - 1];
}

}  // namespace ascii

inline bool WidenAscii(std::string_view text, std::byte* units) {
  using namespace ascii;
  std::uint64_t bits = 0;
  if (text.size() >= 8) {
    bits = ConvertBlocks<Letters8, Units8>(text.data(), text.size(), units);
  } else if (text.size() >= 4) {
    bits = ConvertBlocks<Letters4, Units4>(text.data(), text.size(), units);
  } else {
    for (const char letter : text) {
      const std::uint16_t unit = static_cast<std::uint8_t>(letter);
      std::memcpy(units, &unit, sizeof unit);
      units += sizeof unit;
      bits |= unit;
    }
  }
  return (bits & 0x8080808080808080) == 0;
}

inline bool NarrowAscii(const std::byte* units, std::size_t length, char* text) {
  using namespace ascii;
  std::uint64_t bits = 0;
  if (length >= 8) {
    bits = ConvertBlocks<Units8, Letters8>(units, length, text);
  } else if (length >= 4) {
    bits = ConvertBlocks<Units4, Letters4>(units, length, text);
  } else {
    for (std::size_t i = 0; i < length; ++i) {
      std::uint16_t unit;
      std::memcpy(&unit, units + i * sizeof unit, sizeof unit);
      text[i] = static_cast<char>(unit);
      bits |= unit;
    }
  }
  return (bits & 0xFF80FF80FF80FF80) == 0;
}

}  // namespace station
