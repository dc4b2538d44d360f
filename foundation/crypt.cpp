#include "foundation/crypt.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <chrono>
#include <istream>
#include <ostream>
#include <stdexcept>

#include "foundation/cipher.h"
#include "foundation/crypt_error.h"
#include "foundation/digest.h"
#include "foundation/encoding.h"
#include "foundation/legacy_cipher.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "platform/unicode.h"

namespace station {
namespace {

using Bytes = std::vector<std::byte>;
using Direction = Cipher::Direction;

constexpr std::size_t kChunk = 1 << 16;
constexpr std::size_t kPartialSize = 16384;

CryptSettings& Settings() {
  static CryptSettings settings;
  return settings;
}

std::string ToText(std::span<const std::byte> bytes) {
  return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

bool IsWellFormed(const std::string& text) {
  return Utf16ToUtf8(Utf8ToUtf16(text)) == text;
}

void FillRandom(std::span<std::byte> bytes) {
  RequireCrypt(RAND_bytes(reinterpret_cast<unsigned char*>(bytes.data()),
                          static_cast<int>(bytes.size())) == 1,
               "GenerateRandom Failed");
}

CipherIV RandomIV() {
  CipherIV iv;
  FillRandom(iv);
  return iv;
}

const EVP_CIPHER* Algorithm(TZRCrypt::Mode mode) {
  return mode == TZRCrypt::Mode::GCM ? EVP_aes_128_gcm() : EVP_aes_128_cbc();
}

// Hands over the next `size` bytes of a stream in pieces; throws when it ends before.
template <typename Take>
void ReadPieces(std::istream& in, std::uint64_t size, Take take) {
  Bytes buffer(std::min<std::uint64_t>(size, kChunk));
  while (size > 0) {
    const std::size_t piece = std::min<std::uint64_t>(size, buffer.size());
    if (!in.read(reinterpret_cast<char*>(buffer.data()), piece)) {
      throw std::runtime_error("A stream ended before all of its bytes were read");
    }
    take(std::span(buffer).first(piece));
    size -= piece;
  }
}

void Write(std::ostream& out, std::span<const std::byte> bytes) {
  if (!out.write(reinterpret_cast<const char*>(bytes.data()), bytes.size())) {
    throw std::runtime_error("A stream took no more of the deciphered or enciphered bytes");
  }
}

// The rest of a stream through a cipher.
std::uint64_t Run(Cipher& cipher, std::istream& in, std::ostream& out) {
  Bytes plain(kChunk);
  Bytes result(kChunk + Cipher::kBlock);
  std::uint64_t all = 0;
  const auto put = [&](std::size_t size) {
    Write(out, std::span(result).first(size));
    all += size;
  };
  do {
    in.read(reinterpret_cast<char*>(plain.data()), plain.size());
    put(cipher.Update(std::span(plain).first(in.gcount()), result.data()));
  } while (in);
  if (in.bad()) throw std::runtime_error("A stream could not be read to its end");
  put(cipher.Finish(result.data()));
  return all;
}

LegacyCipher Legacy() {
  return LegacyCipher(CurrentCryptSettings().legacy_key_text);
}

void RunLegacyStream(std::istream& in, std::ostream& out, std::size_t size, Direction direction) {
  Bytes bytes;
  ReadPieces(in, size, [&](auto piece) { bytes.insert(bytes.end(), piece.begin(), piece.end()); });
  Legacy().RunBuffer(bytes, direction);
  Write(out, bytes);
  in.seekg(0);
  out.seekp(0);
}

}  // namespace

const CryptSettings& CurrentCryptSettings() {
  return Settings();
}

void ChangeCryptSettings(CryptSettings settings) {
  if (settings.aes_key.size() < std::tuple_size_v<CipherIV>) {
    throw std::invalid_argument("The AES key needs 16 characters");
  }
  Settings() = std::move(settings);
}

std::string EncryptStoredText(std::string_view text) {
  return TZRCrypt().GetFIPSCompliantEncryptedStr(CurrentCryptSettings().marker + std::string(text));
}

std::string DecryptStoredText(std::string_view stored) {
  const TZRCrypt crypt;
  const std::string legacy = crypt.DecryptUnicodeString(stored);
  // An AES text is an IV and whole blocks. A legacy text can have the same length, but only of a
  // legacy text does the legacy cipher make well-formed characters.
  const bool may_be_aes =
      legacy.size() >= 2 * Cipher::kBlock && legacy.size() % Cipher::kBlock == 0;
  if (!may_be_aes || IsWellFormed(legacy)) return legacy;
  return FastStringReplace(crypt.GetFIPSCompliantDecryptedStr(stored),
                           CurrentCryptSettings().marker, "");
}

std::optional<std::string> TryDecryptStoredText(std::string_view stored) {
  if (TZRCrypt().DecryptUnicodeString(stored).empty()) return std::nullopt;  // no Base64
  try {
    std::string text = DecryptStoredText(stored);
    const bool is_written = std::ranges::none_of(text, [](unsigned char c) {
      return (c < ' ' && c != '\t' && c != '\r' && c != '\n') || c == 0x7F;
    });
    if (is_written && IsWellFormed(text)) return text;
  } catch (const std::runtime_error&) {
  }
  return std::nullopt;
}

TZRCrypt::TZRCrypt(Mode mode, std::string_view crypt_key) : mode_(mode) {
  const std::u16string own = Utf8ToUtf16(crypt_key);
  const std::u16string key =
      own.size() < key_.size() ? Utf8ToUtf16(CurrentCryptSettings().aes_key) : own;
  std::ranges::transform(key.begin(), key.begin() + key_.size(), key_.begin(),
                         [](char16_t c) { return static_cast<std::byte>(c); });
}

std::string TZRCrypt::EncryptUnicodeString(std::string_view text) const {
  return EncodeBase64(Legacy().RunText(AsBytes(text), Direction::Encrypt));
}

std::string TZRCrypt::DecryptUnicodeString(std::string_view text) const {
  try {
    return ToText(Legacy().RunText(DecodeBase64(text), Direction::Decrypt));
  } catch (const EConvertError&) {
    return {};  // no text that this cipher has written
  }
}

void TZRCrypt::Encrypt(std::span<std::byte> bytes) const {
  Legacy().RunBuffer(bytes, Direction::Encrypt);
}

void TZRCrypt::Decrypt(std::span<std::byte> bytes) const {
  Legacy().RunBuffer(bytes, Direction::Decrypt);
}

void TZRCrypt::EncryptStream(std::istream& in, std::ostream& out, std::size_t size) const {
  RunLegacyStream(in, out, size, Direction::Encrypt);
}

void TZRCrypt::DecryptStream(std::istream& in, std::ostream& out, std::size_t size) const {
  RunLegacyStream(in, out, size, Direction::Decrypt);
}

std::size_t TZRCrypt::PartialEncryptStream(std::span<std::byte> bytes) const {
  const auto part = bytes.first(std::min(bytes.size(), kPartialSize));
  Encrypt(part);
  return part.size();
}

std::size_t TZRCrypt::PartialDecryptStream(std::span<std::byte> bytes) const {
  const auto part = bytes.first(std::min(bytes.size(), kPartialSize));
  Decrypt(part);
  return part.size();
}

Cipher TZRCrypt::StartEncryption(const CipherIV& iv) const {
  return Cipher(Algorithm(mode_), key_.data(), iv.data(), Direction::Encrypt);
}

Cipher TZRCrypt::StartDecryption(const CipherIV& iv, std::string_view tag) const {
  Cipher cipher(Algorithm(mode_), key_.data(), iv.data(), Direction::Decrypt);
  if (mode_ == Mode::GCM) cipher.ExpectTag(DecodeHex(tag));
  return cipher;
}

void TZRCrypt::TakeTag(Cipher& cipher, std::string* tag) const {
  if (tag) *tag = mode_ == Mode::GCM ? EncodeHex(cipher.Tag()) : std::string();
}

std::string TZRCrypt::GetFIPSCompliantEncryptedStr(std::string_view text, std::string* tag) const {
  const CipherIV iv = RandomIV();
  Bytes bytes(iv.begin(), iv.end());
  std::ranges::copy(FIPSCompliantEncryptStream(AsBytes(text), iv, tag), std::back_inserter(bytes));
  return EncodeBase64(bytes);
}

std::string TZRCrypt::GetFIPSCompliantEncryptedStr(std::string_view text, const CipherIV& iv,
                                                   std::string* tag) const {
  return EncodeBase64(FIPSCompliantEncryptStream(AsBytes(text), iv, tag));
}

std::string TZRCrypt::GetFIPSCompliantDecryptedStr(std::string_view text,
                                                   std::string_view tag) const {
  if (text.empty()) return {};
  const Bytes bytes = DecodeBase64(text);
  CipherIV iv;
  RequireCrypt(bytes.size() >= iv.size(), "BCryptDecrypt Failed");
  std::copy_n(bytes.begin(), iv.size(), iv.begin());
  return ToText(FIPSCompliantDecryptStream(std::span(bytes).subspan(iv.size()), iv, tag));
}

std::string TZRCrypt::FIPSCompliantEncryptUnicodeString(std::string_view text) const {
  return mode_ == Mode::CBC ? GetFIPSCompliantEncryptedStr(text) : EncryptUnicodeString(text);
}

std::string TZRCrypt::FIPSCompliantDecryptUnicodeString(std::string_view text) const {
  return mode_ == Mode::CBC ? GetFIPSCompliantDecryptedStr(text) : DecryptUnicodeString(text);
}

std::uint64_t TZRCrypt::FIPSCompliantEncryptStreamWithIV(std::istream& in, std::ostream& out,
                                                         std::string* tag) const {
  const CipherIV iv = RandomIV();
  Write(out, iv);
  Cipher cipher = StartEncryption(iv);
  const std::uint64_t size = Run(cipher, in, out);
  TakeTag(cipher, tag);
  return size;
}

std::uint64_t TZRCrypt::FIPSCompliantDecryptStreamWithIV(std::istream& in, std::ostream& out,
                                                         std::string_view tag) const {
  CipherIV iv;
  in.read(reinterpret_cast<char*>(iv.data()), iv.size());
  RequireCrypt(in.good(), "BCryptDecrypt Failed");
  Cipher cipher = StartDecryption(iv, tag);
  return Run(cipher, in, out);
}

std::vector<std::byte> TZRCrypt::FIPSCompliantEncryptStream(std::span<const std::byte> bytes,
                                                            const CipherIV& iv,
                                                            std::string* tag) const {
  Cipher cipher = StartEncryption(iv);
  Bytes result = cipher.Run(bytes);
  TakeTag(cipher, tag);
  return result;
}

std::vector<std::byte> TZRCrypt::FIPSCompliantDecryptStream(std::span<const std::byte> bytes,
                                                            const CipherIV& iv,
                                                            std::string_view tag) const {
  return StartDecryption(iv, tag).Run(bytes);
}

std::vector<std::byte> TZRCrypt::GetHashBytes(std::istream& in, std::uint64_t size,
                                              const std::string& algorithm,
                                              std::span<const std::byte> key) {
  Digest digest(algorithm, key);
  const auto position = in.tellg();
  ReadPieces(in, size, [&](std::span<const std::byte> piece) { digest.Update(piece); });
  in.seekg(position);
  return digest.Finish();
}

std::vector<std::byte> TZRCrypt::GetHashBytesFromString(std::string_view text,
                                                        const std::string& algorithm,
                                                        std::span<const std::byte> key) {
  Digest digest(algorithm, key);
  digest.Update(AsBytes(text));
  return digest.Finish();
}

std::string TZRCrypt::GetHashBase64Encoded(std::istream& in, std::uint64_t size,
                                           const std::string& algorithm) {
  const auto start = std::chrono::steady_clock::now();
  const std::string result = EncodeBase64(GetHashBytes(in, size, algorithm));
  const auto time = std::chrono::steady_clock::now() - start;
  LogMsgFmt("TZRCrypt.GetHashBase64Encoded - Result %s, Algorithm %s, Time Taken %d ms - End",
            result, algorithm, time / std::chrono::milliseconds(1));
  return result;
}

std::string TZRCrypt::GetHashString(std::istream& in, const std::string& algorithm,
                                    std::span<const std::byte> key) {
  const auto position = in.tellg();
  in.seekg(0, std::ios::end);
  const auto size = in.tellg();
  in.seekg(0);
  const std::string result = EncodeHex(GetHashBytes(in, size, algorithm, key));
  in.seekg(position);
  return result;
}

std::string TZRCrypt::GetHashStringFromString(std::string_view text, const std::string& algorithm,
                                              std::span<const std::byte> key) {
  return EncodeHex(GetHashBytesFromString(text, algorithm, key));
}

std::string TZRCrypt::GetFIPSCompliantHashedStr(std::string_view text) {
  return GetHashStringFromString(text, "SHA512");
}

std::string TZRCrypt::GetDeprecatedFIPSCompliantHashedStr(std::string_view text) {
  // As many bytes of the UTF-16 text as it has units, low byte first.
  const std::u16string wide = Utf8ToUtf16(text);
  std::string half;
  for (std::size_t i = 0; i < wide.size(); ++i) {
    half += static_cast<char>(wide[i / 2] >> (i % 2 * 8));
  }
  return GetFIPSCompliantHashedStr(half);
}

std::string TZRCrypt::FIPSCompliantGenRandom(std::size_t length) {
  Bytes bytes(length);
  FillRandom(bytes);
  return EncodeHex(bytes);
}

}  // namespace station
