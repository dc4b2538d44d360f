#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "foundation/cipher.h"

namespace station {

// The cipher of old stored values: AES-192 whose key and start follow from one text, so that equal
// texts always give equal results.
class LegacyCipher {
 public:
  explicit LegacyCipher(std::string_view key_text);

  // 8-bit feedback, for texts.
  std::vector<std::byte> RunText(std::span<const std::byte> bytes,
                                 Cipher::Direction direction) const;
  // Chained blocks, in place. What is left over at the end is combined with the encryption of the
  // last chained block.
  void RunBuffer(std::span<std::byte> bytes, Cipher::Direction direction) const;

 private:
  using Block = std::array<std::byte, Cipher::kBlock>;

  Block EncryptBlock(const Block& block) const;

  std::array<std::byte, 24> key_{};
  Block start_{};
};

}  // namespace station
