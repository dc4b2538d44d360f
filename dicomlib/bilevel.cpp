#include "dicomlib/bilevel.h"

#include <array>

namespace quennic {

void AlignRows(std::span<const std::uint8_t> run, std::size_t first_bit, std::size_t rows,
               std::size_t columns, std::uint8_t* output) {
  const auto byte_at = [&](std::size_t i) { return i < run.size() ? run[i] : 0u; };
  for (std::size_t row = 0; row < rows; ++row) {
    std::size_t bit = first_bit + row * columns;
    for (std::size_t left = columns; left > 0; bit += 8) {
      const unsigned both = byte_at(bit / 8) | byte_at(bit / 8 + 1) << 8;
      const std::size_t count = left < 8 ? left : 8;
      *output++ = static_cast<std::uint8_t>((both >> bit % 8) & ((1u << count) - 1));
      left -= count;
    }
  }
}

void AppendBits(std::span<const std::uint8_t> bits, std::size_t count, std::size_t first_bit,
                std::span<std::uint8_t> run) {
  for (std::size_t done = 0; done < count; done += 8) {
    const std::size_t left = count - done, at = first_bit + done;
    unsigned both = bits[done / 8];
    if (left < 8) both &= (1u << left) - 1;
    both <<= at % 8;
    run[at / 8] |= static_cast<std::uint8_t>(both);
    if (both > 0xFF) run[at / 8 + 1] |= static_cast<std::uint8_t>(both >> 8);
  }
}

void ReverseBits(std::span<std::uint8_t> bytes) {
  static constexpr auto kReversed = [] {
    std::array<std::uint8_t, 256> table{};
    for (unsigned value = 0; value < 256; ++value)
      for (unsigned bit = 0; bit < 8; ++bit)
        if (value & 1u << bit) table[value] |= static_cast<std::uint8_t>(0x80u >> bit);
    return table;
  }();
  for (std::uint8_t& byte : bytes) byte = kReversed[byte];
}

}  // namespace quennic
