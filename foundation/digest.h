#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <vector>

struct evp_md_ctx_st;

namespace station {

// A digest built up piece by piece, for what is too long for memory or passes by anyway.
class Digest {
 public:
  // Algorithms are named "SHA512", "SHA256" or "MD5". With a key it is an HMAC. Throws
  // std::runtime_error on an algorithm that the library does not know.
  explicit Digest(const std::string& algorithm, std::span<const std::byte> key = {});

  void Update(std::span<const std::byte> bytes);
  // Ends the digest; nothing may follow.
  std::vector<std::byte> Finish();

 private:
  struct Free {
    void operator()(evp_md_ctx_st* context) const;
  };
  std::unique_ptr<evp_md_ctx_st, Free> context_;
  bool keyed_;
};

}  // namespace station
