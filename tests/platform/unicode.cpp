#include "platform/unicode.h"

#include <gtest/gtest.h>

namespace station {
namespace {

TEST(Unicode, ConvertsBothWays) {
  const std::string text = "A\u00e9\u20ac\U0001F600z";
  const std::u16string wide = u"A\u00e9\u20ac\U0001F600z";
  EXPECT_EQ(Utf8ToUtf16(text), wide);
  EXPECT_EQ(Utf16ToUtf8(wide), text);
  EXPECT_EQ(Utf8ToUtf16(""), u"");
}

TEST(Unicode, ReplacesWhatIsNotWellFormed) {
  const struct {
    std::string_view text;
    std::u16string_view expected;
  } cases[] = {
      {"a\xC3", u"a\uFFFD"},            // cut at the end
      {"\xE2\x82z", u"\uFFFDz"},        // cut by the next character
      {"\x80", u"\uFFFD"},              // continuation alone
      {"\xC0\xAF", u"\uFFFD\uFFFD"},    // "/" written long
      {"\xE0\x80\xAF", u"\uFFFD"},      // the same in three bytes
      {"\xED\xA0\x80", u"\uFFFD"},      // surrogate
      {"\xF4\x90\x80\x80", u"\uFFFD"},  // behind the last character
      {"\xFF", u"\uFFFD"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(Utf8ToUtf16(text), expected) << text;

  EXPECT_EQ(Utf16ToUtf8(std::u16string{0xD83D}), "\uFFFD");
  EXPECT_EQ(Utf16ToUtf8(std::u16string{0xDE00, 'a'}), "\uFFFDa");
}

TEST(Unicode, CountsCharacters) {
  EXPECT_EQ(CharacterCount("M\u00fcller"), 6u);
  EXPECT_EQ(CharactersToBytes("M\u00fcller", 2), 3u);
  EXPECT_EQ(CharactersToBytes("M\u00fcller", 9), 7u);
}

}  // namespace
}  // namespace station
