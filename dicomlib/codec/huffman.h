#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace quennic {

// A Huffman code as a JPEG stream defines it: how many codes of each length there are, and their
// symbols in the order of the codes.
struct HuffmanCode {
  std::array<std::uint8_t, 17> count{};  // by length; count[0] is not used
  std::vector<std::uint8_t> symbols;

  struct Word {
    std::uint32_t code = 0;
    std::uint8_t length = 0;  // 0: the symbol has no code
  };
  // The code words by symbol. Throws CodecError when the lengths leave no room for all codes.
  std::array<Word, 256> words() const;
};

// The best code of at most 16 bits for symbols that occur so often, built by the procedure of the
// JPEG standard (ISO/IEC 10918-1, Annex K.2).
HuffmanCode optimal_huffman_code(std::span<const std::uint64_t> frequencies);

}  // namespace quennic
