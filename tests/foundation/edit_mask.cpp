#include "foundation/edit_mask.h"

#include "gtest/gtest.h"

namespace station {
namespace {

constexpr std::string_view kPhone = R"(!\(000\)000-0000;0;_)";
constexpr std::string_view kPhoneWithExtension = R"(\(000\)000-0000\X99999;0;_)";

TEST(EditMask, ShowsValuesInTheFirstMaskThatTakesThem) {
  const struct {
    std::string_view value, simple, extended, expected;
  } cases[] = {
      {" 5551234567 ", kPhone, kPhoneWithExtension, "(555)123-4567"},
      {"555123456789", kPhone, kPhoneWithExtension, "(555)123-4567X89___"},
      {"(555)123-4567", kPhone, kPhoneWithExtension, "(555)123-4567"},
      {"1234567", kPhone, kPhoneWithExtension, "1234567"},
      {"5551234567123456", kPhone, kPhoneWithExtension, "5551234567123456"},
      {"call 911 now", kPhone, "", "call 911 now"},
      {"123456789", "", R"(000\-00\-0000;0;_)", "123-45-6789"},
      {" 12 ", "", "", "12"},
      {" ", "99999;0;_", "", ""},
      // Short values: blanks behind or before, also in the middle.
      {"12", "9999;0;*", "", "12**"},
      {"12", "!99/99;0; ", "", "  /12"},
      {"1 3", "999;0;_", "", "1_3"},
      // The value has its literals.
      {"555-1234", "000-0000;1;_", "", "555-1234"},
      {"5551234", "000-0000;1;_", "", "5551234"},
      {"555-12", "000-9999", "", "555-12__"},
      // Letters, case and signs.
      {"K1A0B1", ">L0L_0L0;0;_", "", "K1A 0B1"},
      {"k1a0b1", ">L0L_0L0;0;_", "", "k1a0b1"},
      {"äB-7x", "<L<>L##c;0;_", "", "äB-7x"},
      {"1;2", R"(0\;0;1;_)", "", "1;2"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FormatMaskedValue(c.value, c.simple, c.extended), c.expected)
        << c.value << " in " << c.simple << " and " << c.extended;
  }
}

TEST(EditMask, ReadsTheValueOfATextBack) {
  EXPECT_EQ(EditMask(kPhoneWithExtension).ValueOf("(555)123-4567X89___"), "555123456789");
  EXPECT_EQ(EditMask("000-0000;1;_").ValueOf("55_-1___"), "55 -1");
  EXPECT_EQ(EditMask(">LL;0;_").Format("ab"), "AB");
  EXPECT_FALSE(EditMask("-;0;_"));
}

}  // namespace
}  // namespace station
