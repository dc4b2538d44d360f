#include "foundation/legacy_cipher.h"

#include <openssl/evp.h>

#include <algorithm>
#include <functional>

#include "foundation/digest.h"
#include "foundation/encoding.h"

namespace station {

using Direction = Cipher::Direction;

LegacyCipher::LegacyCipher(std::string_view key_text) {
  Digest digest("SHA1");
  digest.Update(AsBytes(key_text));
  std::ranges::copy(digest.Finish(), key_.begin());  // 20 bytes; the rest stays zero
  start_ = EncryptBlock({});
}

std::vector<std::byte> LegacyCipher::RunText(std::span<const std::byte> bytes,
                                             Direction direction) const {
  return Cipher(EVP_aes_192_cfb8(), key_.data(), start_.data(), direction).Run(bytes);
}

void LegacyCipher::RunBuffer(std::span<std::byte> bytes, Direction direction) const {
  const std::span<std::byte> blocks = bytes.first(bytes.size() - bytes.size() % Cipher::kBlock);
  const std::span<std::byte> rest = bytes.subspan(blocks.size());
  Block chained = start_;
  const auto remember_last_block = [&] {
    if (!blocks.empty()) std::ranges::copy(blocks.last(Cipher::kBlock), chained.begin());
  };

  if (direction == Direction::Decrypt) remember_last_block();
  Cipher cipher(EVP_aes_192_cbc(), key_.data(), start_.data(), direction);
  cipher.DisablePadding();
  cipher.Update(blocks, blocks.data());
  if (direction == Direction::Encrypt) remember_last_block();

  std::ranges::transform(rest, EncryptBlock(chained), rest.begin(), std::bit_xor<>());
}

LegacyCipher::Block LegacyCipher::EncryptBlock(const Block& block) const {
  Cipher cipher(EVP_aes_192_ecb(), key_.data(), nullptr, Direction::Encrypt);
  cipher.DisablePadding();
  Block result;
  cipher.Update(block, result.data());
  return result;
}

}  // namespace station
