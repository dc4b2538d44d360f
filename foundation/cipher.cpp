/*
 * Runs an OpenSSL cipher over data in memory and turns failed steps into exceptions. The
 * constructor fixes algorithm, key and direction; after it come the options, then Update for the
 * data, then Finish once for what the context still holds back. Run does the last two in one go.
 * The calls share one context, so their order matters and an object serves a single message.
 */
#include "foundation/cipher.h"

#include <openssl/evp.h>

#include <algorithm>

#include "foundation/crypt_error.h"

namespace station {
namespace {

unsigned char* Raw(std::byte* bytes) {
  return reinterpret_cast<unsigned char*>(bytes);
}
const unsigned char* Raw(const std::byte* bytes) {
  return reinterpret_cast<const unsigned char*>(bytes);
}

}  // namespace

void Cipher::Free::operator()(evp_cipher_ctx_st* context) const {
  EVP_CIPHER_CTX_free(context);
}

Cipher::Cipher(const EVP_CIPHER* algorithm, const std::byte* key, const std::byte* iv,
               Direction direction)
    : context_(EVP_CIPHER_CTX_new()),
      failure_(direction == Direction::Encrypt ? "BCryptEncrypt Failed" : "BCryptDecrypt Failed") {
  const int result = EVP_CipherInit_ex(context_.get(), algorithm, nullptr, Raw(key), Raw(iv),
                                       direction == Direction::Encrypt);
  RequireCrypt(result == 1, failure_);
}

// Without padding the whole input has to be a multiple of the block size, or Finish fails in a
// block mode.
void Cipher::DisablePadding() {
  EVP_CIPHER_CTX_set_padding(context_.get(), 0);
}

// The tag is copied because the control call takes a pointer to mutable bytes.
void Cipher::ExpectTag(std::span<const std::byte> tag) {
  // OpenSSL would also take the beginning of a tag, which is easier to forge.
  std::vector<std::byte> copy(tag.begin(), tag.end());
  RequireCrypt(copy.size() == kTag && EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_SET_TAG,
                                                          kTag, copy.data()) == 1,
               failure_);
}

// Input of 2.5 GiB goes through as pieces of 1, 1 and 0.5 GiB. Empty input never reaches OpenSSL,
// which could take an empty update with a null output for something else.
std::size_t Cipher::Update(std::span<const std::byte> in, std::byte* out) {
  constexpr std::size_t kLongest = 1 << 30;  // lengths are an int there
  std::size_t all = 0;
  while (!in.empty()) {
    const auto piece = in.first(std::min(in.size(), kLongest));
    int written = 0;
    RequireCrypt(EVP_CipherUpdate(context_.get(), Raw(out + all), &written, Raw(piece.data()),
                                  static_cast<int>(piece.size())) == 1,
                 failure_);
    all += written;
    in = in.subspan(piece.size());
  }
  return all;
}

std::size_t Cipher::Finish(std::byte* out) {
  int written = 0;
  RequireCrypt(EVP_CipherFinal_ex(context_.get(), Raw(out), &written) == 1, failure_);
  return written;
}

std::vector<std::byte> Cipher::Run(std::span<const std::byte> in) {
  // The extra block is for padding: 16 bytes encrypted in CBC mode give 16 from Update and 16 more
  // from Finish. The vector is then cut to what was written.
  std::vector<std::byte> out(in.size() + kBlock);
  std::size_t size = Update(in, out.data());
  size += Finish(out.data() + size);
  out.resize(size);
  return out;
}

std::vector<std::byte> Cipher::Tag() {
  std::vector<std::byte> tag(kTag);
  RequireCrypt(EVP_CIPHER_CTX_ctrl(context_.get(), EVP_CTRL_AEAD_GET_TAG, kTag, tag.data()) == 1,
               failure_);
  return tag;
}

}  // namespace station
