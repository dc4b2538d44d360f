#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace station {

class Cipher;

// The 16 bytes that start a cipher. In GCM mode the first 12 are the nonce.
using CipherIV = std::array<std::byte, 16>;

// What all programs that share a database must share as well, or they can't read its texts.
struct CryptSettings {
  std::string legacy_key_text = "0B7E3C19D52A468FB0E7C3A1965D28F4E1B0C7D3A95F2E846DB1C0F7E3A2D598";
  std::string aes_key = "9C3E6A1F82B07E45";  // 16 characters
  CipherIV default_iv = {std::byte{0x84}, std::byte{0x0B}, std::byte{0x1F}, std::byte{0x6D},
                         std::byte{0x97}, std::byte{0x2E}, std::byte{0x5A}, std::byte{0x4C},
                         std::byte{0xB3}, std::byte{0xE8}, std::byte{0x91}, std::byte{0xF7},
                         std::byte{0xA0}, std::byte{0xC2}, std::byte{0x6D}, std::byte{0x4B}};
  std::string marker = "3C0E8A5B91D74F26B0A3E75C19F48D2A";
};
const CryptSettings& CurrentCryptSettings();
// For start-up, before any cipher is made. Throws std::invalid_argument on a key that is too short.
void ChangeCryptSettings(CryptSettings settings);

// Stored texts that must be readable again, such as the password of a mail server: AES behind a
// marker, and in old rows the legacy cipher. The reader tells them apart.
std::string EncryptStoredText(std::string_view text);
std::string DecryptStoredText(std::string_view stored);
// The same, but nothing for a text that no cipher has made: administrators also write secrets as
// they are. One like "Secret12" could be deciphered, though not into characters that people write.
std::optional<std::string> TryDecryptStoredText(std::string_view stored);

// Reversible encryption and digests. Two ciphers live side by side: the legacy one (AES-192 in
// 8-bit feedback, the same start for every text) reads and writes old stored values; everything
// else is AES-128, in CBC mode or, with a tag that proves the text untouched, in GCM mode. The
// cipher holds no state between calls, so threads may share one.
//
// AES decryption throws std::runtime_error on a wrong key, a wrong tag or damaged text; the legacy
// cipher can't notice any of them.
class TZRCrypt {
 public:
  enum class Mode { CBC, GCM };

  // A key of fewer than 16 characters stands for the one of the settings; of a longer one the
  // first 16 count.
  explicit TZRCrypt(Mode mode = Mode::CBC, std::string_view crypt_key = {});

  // Legacy cipher, as Base64.
  std::string EncryptUnicodeString(std::string_view text) const;
  std::string DecryptUnicodeString(std::string_view text) const;

  // Legacy cipher on bytes (CBC), in place and without a change in length.
  void Encrypt(std::span<std::byte> bytes) const;
  void Decrypt(std::span<std::byte> bytes) const;
  // The same on `size` bytes from one stream to another; both stand at their start afterwards.
  void EncryptStream(std::istream& in, std::ostream& out, std::size_t size) const;
  void DecryptStream(std::istream& in, std::ostream& out, std::size_t size) const;
  // Only the first 16 KB, enough to make a file unreadable; returns how many bytes that were.
  std::size_t PartialEncryptStream(std::span<std::byte> bytes) const;
  std::size_t PartialDecryptStream(std::span<std::byte> bytes) const;

  // AES, as Base64 of a random IV and the cipher text: equal texts give different results. `tag`
  // receives the tag in GCM mode, as hexadecimal digits.
  std::string GetFIPSCompliantEncryptedStr(std::string_view text, std::string* tag = nullptr) const;
  std::string GetFIPSCompliantDecryptedStr(std::string_view text, std::string_view tag = {}) const;
  // AES with the caller's IV, as Base64 of the cipher text alone: equal texts give equal results.
  std::string GetFIPSCompliantEncryptedStr(std::string_view text, const CipherIV& iv,
                                           std::string* tag = nullptr) const;

  // The first pair above in CBC mode; in GCM mode, which would need a tag, the legacy cipher.
  std::string FIPSCompliantEncryptUnicodeString(std::string_view text) const;
  std::string FIPSCompliantDecryptUnicodeString(std::string_view text) const;

  // AES from one stream to another, of any length: a random IV, then the cipher text. Return the
  // bytes of cipher text or of plain text. What a failed decryption has written by then is not to
  // be trusted.
  std::uint64_t FIPSCompliantEncryptStreamWithIV(std::istream& in, std::ostream& out,
                                                 std::string* tag = nullptr) const;
  std::uint64_t FIPSCompliantDecryptStreamWithIV(std::istream& in, std::ostream& out,
                                                 std::string_view tag = {}) const;
  // AES of bytes in memory with the caller's IV; nothing is written in front.
  std::vector<std::byte> FIPSCompliantEncryptStream(std::span<const std::byte> bytes,
                                                    const CipherIV& iv,
                                                    std::string* tag = nullptr) const;
  std::vector<std::byte> FIPSCompliantDecryptStream(std::span<const std::byte> bytes,
                                                    const CipherIV& iv,
                                                    std::string_view tag = {}) const;

  // Digests; with a key, HMACs. The algorithms are those of Digest, which serves better where the
  // bytes pass by anyway. A stream is read from its position, which stays.
  static std::vector<std::byte> GetHashBytes(std::istream& in, std::uint64_t size,
                                             const std::string& algorithm,
                                             std::span<const std::byte> key = {});
  static std::vector<std::byte> GetHashBytesFromString(std::string_view text,
                                                       const std::string& algorithm,
                                                       std::span<const std::byte> key = {});
  static std::string GetHashBase64Encoded(std::istream& in, std::uint64_t size,
                                          const std::string& algorithm);
  // As hexadecimal digits; of a stream, from its start to its end.
  static std::string GetHashString(std::istream& in, const std::string& algorithm,
                                   std::span<const std::byte> key = {});
  static std::string GetHashStringFromString(std::string_view text, const std::string& algorithm,
                                             std::span<const std::byte> key = {});

  // SHA-512, as password rows hold it.
  static std::string GetFIPSCompliantHashedStr(std::string_view text);
  // What old rows hold in its place. It covers only half of the text: accept it, never store it.
  static std::string GetDeprecatedFIPSCompliantHashedStr(std::string_view text);

  // Random bytes, as twice as many hexadecimal digits.
  static std::string FIPSCompliantGenRandom(std::size_t length);
  static CipherIV GetDefaultIV() { return CurrentCryptSettings().default_iv; }

 private:
  Cipher StartEncryption(const CipherIV& iv) const;
  Cipher StartDecryption(const CipherIV& iv, std::string_view tag) const;
  void TakeTag(Cipher& cipher, std::string* tag) const;

  Mode mode_;
  std::array<std::byte, 16> key_;
};

}  // namespace station
