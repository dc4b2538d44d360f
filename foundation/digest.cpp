#include "foundation/digest.h"

#include <openssl/evp.h>

#include "foundation/crypt_error.h"

namespace station {

void Digest::Free::operator()(evp_md_ctx_st* context) const {
  EVP_MD_CTX_free(context);
}

Digest::Digest(const std::string& algorithm, std::span<const std::byte> key)
    : context_(EVP_MD_CTX_new()), keyed_(!key.empty()) {
  const EVP_MD* type = EVP_get_digestbyname(algorithm.c_str());
  RequireCrypt(type != nullptr, "BCryptOpenAlgorithmProvider Failed - AlgorithmName " + algorithm);
  if (!keyed_) {
    RequireCrypt(EVP_DigestInit_ex(context_.get(), type, nullptr) == 1, "BCryptCreateHash Failed");
    return;
  }
  const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> hmac_key(
      EVP_PKEY_new_raw_private_key(EVP_PKEY_HMAC, nullptr,
                                   reinterpret_cast<const unsigned char*>(key.data()), key.size()),
      EVP_PKEY_free);
  RequireCrypt(EVP_DigestSignInit(context_.get(), nullptr, type, nullptr, hmac_key.get()) == 1,
               "BCryptCreateHash Failed");
}

void Digest::Update(std::span<const std::byte> bytes) {
  RequireCrypt(EVP_DigestUpdate(context_.get(), bytes.data(), bytes.size()) == 1,
               "BCryptHashData Failed");
}

std::vector<std::byte> Digest::Finish() {
  std::vector<std::byte> digest(EVP_MAX_MD_SIZE);
  auto* out = reinterpret_cast<unsigned char*>(digest.data());
  std::size_t size = digest.size();
  if (keyed_) {
    RequireCrypt(EVP_DigestSignFinal(context_.get(), out, &size) == 1, "BCryptFinishHash Failed");
  } else {
    unsigned plain_size = 0;
    RequireCrypt(EVP_DigestFinal_ex(context_.get(), out, &plain_size) == 1,
                 "BCryptFinishHash Failed");
    size = plain_size;
  }
  digest.resize(size);
  return digest;
}

}  // namespace station
