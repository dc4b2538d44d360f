#include "foundation/crypt.h"

#include <gtest/gtest.h>

#include <sstream>

#include "foundation/digest.h"
#include "foundation/encoding.h"

namespace station {
namespace {

std::string Text(std::span<const std::byte> bytes) {
  return std::string(reinterpret_cast<const char*>(bytes.data()), bytes.size());
}

// As long as an IV and one block.
std::string TextOfAnotherKey() {
  return TZRCrypt(TZRCrypt::Mode::CBC, "another key of 16")
      .GetFIPSCompliantEncryptedStr("a text of two blocks", TZRCrypt::GetDefaultIV());
}

// Stored values depend on these: they were computed with the openssl program.
TEST(Crypt, KnownAnswers) {
  const TZRCrypt crypt;
  EXPECT_EQ(crypt.EncryptUnicodeString("abc"), "A6Nu");
  EXPECT_EQ(crypt.EncryptUnicodeString("Gr\u00fc\u00dfe"), "JYEcbsLXDQ==");
  EXPECT_EQ(crypt.DecryptUnicodeString("JYEcbsLXDQ=="), "Gr\u00fc\u00dfe");

  std::string tag = "old";
  EXPECT_EQ(crypt.GetFIPSCompliantEncryptedStr("abc", TZRCrypt::GetDefaultIV(), &tag),
            "+9AtbWOW8qn1FvPpsoV4dg==");
  EXPECT_EQ(tag, "");
  const TZRCrypt gcm(TZRCrypt::Mode::GCM);
  EXPECT_EQ(gcm.GetFIPSCompliantEncryptedStr("abc", TZRCrypt::GetDefaultIV(), &tag), "nS/Y");
  EXPECT_EQ(tag, "281A7F1DF56E06EDB998959603F596A2");

  std::string buffer = "sixteen bytes...tail";
  crypt.Encrypt(std::as_writable_bytes(std::span(buffer)));
  EXPECT_EQ(EncodeHex(AsBytes(buffer)), "19262B5867544B7278494CCB175B10CB71883A75");
}

TEST(Crypt, LegacyCipherTakesAnyText) {
  const TZRCrypt crypt;
  EXPECT_EQ(crypt.EncryptUnicodeString(""), "");
  for (const char* text : {"", "?", "?abc", "\u00fcbc", "abc", "ab=c"}) {
    EXPECT_EQ(crypt.DecryptUnicodeString(text), "") << text;
  }
}

TEST(Crypt, LegacyBuffersOfAnyLength) {
  const TZRCrypt crypt;
  for (const std::size_t size : {0, 5, 16, 47, 20000}) {
    const std::string plain(size, 'x');
    std::string buffer = plain;
    const auto bytes = std::as_writable_bytes(std::span(buffer));
    crypt.Encrypt(bytes);
    EXPECT_TRUE(size == 0 || buffer != plain);
    crypt.Decrypt(bytes);
    EXPECT_EQ(buffer, plain);

    EXPECT_EQ(crypt.PartialEncryptStream(bytes), std::min<std::size_t>(size, 16384));
    EXPECT_EQ(buffer.substr(std::min<std::size_t>(size, 16384)),
              plain.substr(std::min<std::size_t>(size, 16384)));
    crypt.PartialDecryptStream(bytes);
    EXPECT_EQ(buffer, plain);

    std::stringstream in(plain), middle, out;
    crypt.EncryptStream(in, middle, size);
    crypt.DecryptStream(middle, out, size);
    EXPECT_EQ(out.str(), plain);
  }
}

TEST(Crypt, TextsWithRandomIV) {
  const TZRCrypt crypt;
  const std::string text = "Gr\u00fc\u00dfe";
  EXPECT_EQ(crypt.GetFIPSCompliantEncryptedStr("").size(), 44u);
  EXPECT_NE(crypt.GetFIPSCompliantEncryptedStr(text), crypt.GetFIPSCompliantEncryptedStr(text));
  EXPECT_EQ(crypt.FIPSCompliantDecryptUnicodeString(crypt.FIPSCompliantEncryptUnicodeString(text)),
            text);
  EXPECT_EQ(crypt.GetFIPSCompliantDecryptedStr(""), "");

  const TZRCrypt gcm(TZRCrypt::Mode::GCM);
  EXPECT_EQ(gcm.FIPSCompliantEncryptUnicodeString("abc"), "A6Nu");
  EXPECT_EQ(gcm.FIPSCompliantDecryptUnicodeString("A6Nu"), "abc");
}

TEST(Crypt, RefusesWhatWasTouched) {
  const TZRCrypt gcm(TZRCrypt::Mode::GCM);
  std::string tag;
  const std::string text = gcm.GetFIPSCompliantEncryptedStr("abc", &tag);
  EXPECT_EQ(gcm.GetFIPSCompliantDecryptedStr(text, tag), "abc");
  std::string other = tag;
  other[5] = other[5] == '0' ? '1' : '0';
  // The beginning of a tag, or none, proves nothing.
  for (const std::string& wrong : {other, tag.substr(0, 8), std::string()}) {
    EXPECT_THROW(gcm.GetFIPSCompliantDecryptedStr(text, wrong), std::runtime_error);
  }

  const TZRCrypt crypt;
  for (const std::string& wrong :
       {std::string("no Base64"), EncodeBase64(AsBytes("short")), TextOfAnotherKey()}) {
    EXPECT_THROW(crypt.GetFIPSCompliantDecryptedStr(wrong), std::runtime_error) << wrong;
  }
}

TEST(Crypt, ShortKeysStandForTheDefault) {
  const auto encrypt = [](std::string_view key) {
    return TZRCrypt(TZRCrypt::Mode::CBC, key)
        .GetFIPSCompliantEncryptedStr("abc", TZRCrypt::GetDefaultIV());
  };
  EXPECT_EQ(encrypt("fifteen letters"), encrypt(""));
  EXPECT_EQ(encrypt("sixteen letters."), encrypt("sixteen letters. and more"));
  EXPECT_NE(encrypt("sixteen letters."), encrypt(""));
}

TEST(Crypt, InstallationsBringTheirOwnKeys) {
  const CryptSettings defaults = CurrentCryptSettings();
  const std::string stored = EncryptStoredText("a text of two blocks");
  CryptSettings own = defaults;
  own.aes_key = "short";
  EXPECT_THROW(ChangeCryptSettings(own), std::invalid_argument);
  own.aes_key = "own sixteen char";
  own.legacy_key_text = "own";
  ChangeCryptSettings(own);
  EXPECT_NE(TZRCrypt().EncryptUnicodeString("abc"), "A6Nu");
  EXPECT_EQ(DecryptStoredText(EncryptStoredText("abc")), "abc");
  ChangeCryptSettings(defaults);
  EXPECT_EQ(DecryptStoredText(stored), "a text of two blocks");
}

TEST(Crypt, StreamsOfAnyLength) {
  for (const auto mode : {TZRCrypt::Mode::CBC, TZRCrypt::Mode::GCM}) {
    const TZRCrypt crypt(mode);
    for (const std::size_t size : {0, 1, 65536, 200000}) {
      std::string plain(size, 'x');
      std::stringstream in(plain), middle, out;
      std::string tag;
      const std::uint64_t written = crypt.FIPSCompliantEncryptStreamWithIV(in, middle, &tag);
      EXPECT_EQ(written, mode == TZRCrypt::Mode::GCM ? size : size / 16 * 16 + 16);
      EXPECT_EQ(middle.str().size(), written + 16);
      EXPECT_EQ(crypt.FIPSCompliantDecryptStreamWithIV(middle, out, tag), size);
      EXPECT_EQ(out.str(), plain);
    }
    std::stringstream in("short"), out;
    EXPECT_THROW(crypt.FIPSCompliantDecryptStreamWithIV(in, out, std::string(32, '0')),
                 std::runtime_error);
  }
}

TEST(Crypt, StoredTextsOfEveryLengthAndAge) {
  const TZRCrypt crypt;
  EXPECT_EQ(DecryptStoredText(""), "");
  // Legacy texts of 24 bytes and more are as long as AES texts; those of 32 and 48 also end with a
  // whole block.
  for (const std::size_t size : {1, 16, 22, 32, 48}) {
    const std::string text = "\u00fc" + std::string(size - 1, 'p');
    EXPECT_EQ(DecryptStoredText(crypt.EncryptUnicodeString(text)), text);
    EXPECT_EQ(DecryptStoredText(EncryptStoredText(text)), text);
    EXPECT_EQ(DecryptStoredText(crypt.GetFIPSCompliantEncryptedStr(text)), text);  // no marker
  }
  EXPECT_THROW(DecryptStoredText(TextOfAnotherKey()), std::runtime_error);
}

TEST(Crypt, Digests) {
  EXPECT_EQ(TZRCrypt::GetHashStringFromString("abc", "MD5"), "900150983CD24FB0D6963F7D28E17F72");
  EXPECT_EQ(TZRCrypt::GetHashStringFromString("abc", "SHA256", AsBytes("key")),
            "9C196E32DC0175F86F4B1CB89289D6619DE6BEE699E4C378E68309ED97A1A6AB");
  EXPECT_THROW(Digest("NONE"), std::runtime_error);

  std::stringstream in("xxabc");
  in.seekg(2);
  EXPECT_EQ(TZRCrypt::GetHashBase64Encoded(in, 3, "MD5"), "kAFQmDzST7DWlj99KOF/cg==");
  EXPECT_EQ(in.tellg(), 2);
  EXPECT_EQ(TZRCrypt::GetHashString(in, "MD5"), TZRCrypt::GetHashStringFromString("xxabc", "MD5"));
  EXPECT_EQ(in.tellg(), 2);
  EXPECT_THROW(TZRCrypt::GetHashBytes(in, 4, "MD5"), std::runtime_error);
}

TEST(Crypt, PasswordDigests) {
  const std::string digest = TZRCrypt::GetFIPSCompliantHashedStr("abc");
  EXPECT_EQ(digest.size(), 128u);
  EXPECT_TRUE(digest.starts_with("DDAF35A193617ABACC417349AE204131"));
  EXPECT_EQ(TZRCrypt::GetDeprecatedFIPSCompliantHashedStr("abc"),
            TZRCrypt::GetFIPSCompliantHashedStr(std::string_view("a\0b", 3)));
  EXPECT_EQ(TZRCrypt::GetDeprecatedFIPSCompliantHashedStr("a"),
            TZRCrypt::GetFIPSCompliantHashedStr("a"));
  EXPECT_EQ(TZRCrypt::FIPSCompliantGenRandom(8).size(), 16u);
}

TEST(Encoding, RefusesWhatIsNotInTheAlphabet) {
  EXPECT_EQ(Text(DecodeBase64("YW\r\n I=")), "ab");
  for (const char* text : {"YWI", "YW=I", "Y===", "YWI=YWI=", "YW I-"}) {
    EXPECT_THROW(DecodeBase64(text), EConvertError) << text;
  }
  EXPECT_EQ(Text(DecodeHex("6a4B")), "jK");
  EXPECT_THROW(DecodeHex("6"), EConvertError);
  EXPECT_THROW(DecodeHex("6g"), EConvertError);
}

}  // namespace
}  // namespace station
