#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <vector>

struct evp_cipher_ctx_st;
struct evp_cipher_st;

namespace station {

// One run of a block or stream cipher over any number of pieces. Every failure throws
// std::runtime_error.
class Cipher {
 public:
  enum class Direction { Decrypt, Encrypt };

  // Longest piece by which the output can exceed the input.
  static constexpr std::size_t kBlock = 16;
  static constexpr std::size_t kTag = 16;

  // The algorithm is one of OpenSSL, such as EVP_aes_128_cbc(); `iv` is null where it takes none.
  Cipher(const evp_cipher_st* algorithm, const std::byte* key, const std::byte* iv,
         Direction direction);

  // For whole blocks that keep their length.
  void DisablePadding();
  // GCM: what decryption has to find; to be set before the end.
  void ExpectTag(std::span<const std::byte> tag);

  // Both write to `out`, which needs room for the input and a block, and return how much that was.
  // `out` may be where `in` begins.
  std::size_t Update(std::span<const std::byte> in, std::byte* out);
  std::size_t Finish(std::byte* out);
  // All at once.
  std::vector<std::byte> Run(std::span<const std::byte> in);

  // GCM: the tag of an encryption that has ended.
  std::vector<std::byte> Tag();

 private:
  struct Free {
    void operator()(evp_cipher_ctx_st* context) const;
  };
  std::unique_ptr<evp_cipher_ctx_st, Free> context_;
  const char* failure_;
};

}  // namespace station
