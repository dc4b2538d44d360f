#include "foundation/text.h"

#include <gmock/gmock.h>
#include <unicode/locid.h>

#include "foundation/encoding.h"
#include "foundation/text_lists.h"

namespace station {
namespace {

using testing::ElementsAre;

constexpr std::size_t kNone = std::string::npos;

// The language of the user's desktop as long as this lives. What was compared before keeps its own.
class UserLocale {
 public:
  explicit UserLocale(const char* name) { icu::Locale::setDefault(name, status_); }
  ~UserLocale() { icu::Locale::setDefault(old_, status_); }

 private:
  const icu::Locale old_;
  UErrorCode status_ = U_ZERO_ERROR;
};

TEST(Text, FastStringReplace) {
  const struct {
    std::string text, old_pattern, new_pattern;
    ReplaceFlags flags;
    std::string expected;
  } cases[] = {
      {"aaaa", "aa", "b", {.replace_all = true}, "bb"},
      {"aaaa", "aa", "b", {}, "baa"},
      {"aaa", "", "b", {.replace_all = true}, "aaa"},
      {"", "a", "b", {.replace_all = true}, ""},
      {"one ONE One", "one", "1", {.replace_all = true, .ignore_case = true}, "1 1 1"},
      {"one ONE One", "ONE", "1", {.replace_all = true}, "one 1 One"},
      {"a-b-c", "-", "", {.replace_all = true, .ignore_case = true}, "abc"},
      // Letters that take more bytes in one case than in the other.
      {"x\u0250y\u2C6Fz", "\u2C6FY", "-", {.replace_all = true, .ignore_case = true}, "x-\u2C6Fz"},
      {"M\u00dcLLER m\u00fcller",
       "m\u00fcller",
       "x",
       {.replace_all = true, .ignore_case = true},
       "x x"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(FastStringReplace(c.text, c.old_pattern, c.new_pattern, c.flags), c.expected);
  }
}

TEST(Text, CutsByCharacters) {
  EXPECT_EQ(TrimAndTruncate("  M\u00fcller\r\n", 2), "M\u00fc");
  EXPECT_EQ(TrimAndTruncate(" ab ", 5), "ab");
  EXPECT_EQ(Trim("\uFEFF\u202D 12\u00A034\u00A0\u202C"), "12\u00A034") << "copied from a page";
  EXPECT_EQ(Trim("\u3000\xA0\u200B"), "\xA0") << "no character";
  EXPECT_EQ(AsTyped("Mu\u0308ller\u2011Lee,\u202FAn\u00ADna\u3000\u200EK\t"),
            "M\u00FCller-Lee, Anna\u3000K\t");
  EXPECT_EQ(AsTyped("12\u00AD3 An\u00ADna\u00ADLee"), "12-3 Anna-Lee") << "copied from a PDF";
  EXPECT_EQ(AsTyped("An\u00ADna:\nanna@st\u00ADleo.org"), "Anna:\nanna@st-leo.org");
  EXPECT_EQ(TrimAndKeepRight(" Stra\u00dfe 5 ", 3), "e 5");
  EXPECT_EQ(TrimAndKeepRight(" \u00dfe ", 2), "\u00dfe");
  EXPECT_EQ(TrimAndCopyBefore(" key%s ", "%s"), "key");
  EXPECT_EQ(TrimAndCopyBefore(" key ", "%s"), "key");
}

TEST(Text, SmallEdits) {
  EXPECT_EQ(IncludeTrailingSlash("http://host"), "http://host/");
  EXPECT_EQ(IncludeTrailingSlash("http://host/"), "http://host/");
  EXPECT_EQ(IncludeTrailingSlash(""), "");
  EXPECT_EQ(RenameNameValuePair("Old=Old=1", "New"), "New=Old=1");
  EXPECT_EQ(RenameNameValuePair("Old", "New"), "Old");
  EXPECT_EQ(ReplaceNullChars(std::string("a\0b", 3), ' '), "a b");

  std::string text = "a\u00e4\u4e00b";
  RemoveCharsInSet(text, std::bitset<256>().set());
  EXPECT_EQ(text, "\u4e00");
}

TEST(Text, LastPosDoesNotOverlap) {
  EXPECT_EQ(LastPos("aaa", "aa"), 0u);
  EXPECT_EQ(LastPos("aaaa", "aa"), 2u);
  EXPECT_EQ(LastPos("abc", "x"), kNone);
  EXPECT_EQ(LastPos("abc", ""), kNone);
}

TEST(Text, ExtractDelimitedToken) {
  const DelimitedToken found = ExtractDelimitedToken("50% of %NAME% here", "%");
  EXPECT_EQ(found.token, "NAME");
  EXPECT_EQ(found.position, 7u);
  EXPECT_EQ(ExtractDelimitedToken("50% of %NAME% here", "%", 8).position, kNone);
  EXPECT_EQ(ExtractDelimitedToken("%%", "%").position, 0u);
  EXPECT_EQ(ExtractDelimitedToken("%%%NAME", "%%").token, "") << "delimiters that overlap";
}

TEST(Text, SplitTrailingNumber) {
  const struct {
    std::string text, head;
    int number;
  } cases[] = {{"WORD12", "WORD", 12},
               {"12", "", 12},
               {"1a2b", "1a2b", -1},
               {"a1b02", "a1b", 2},
               {"", "", -1}};
  for (const auto& c : cases) {
    const TrailingNumber found = SplitTrailingNumber(c.text);
    EXPECT_EQ(found.head, c.head);
    EXPECT_EQ(found.number, c.number);
  }
  EXPECT_THROW(SplitTrailingNumber("N99999999999"), EConvertError);
  EXPECT_THROW(SplitTrailingNumber("N\u0663"), EConvertError);  // an Arabic digit
}

TEST(Text, SplitsAtDelimiters) {
  EXPECT_THAT(ParseTextForWords("a  b"), ElementsAre("a", "", "b"));
  EXPECT_THAT(ParseTextForWords("\"a \"\"b\"\" c\" d "), ElementsAre("a \"b\" c", "d", ""));
  EXPECT_THAT(ParseTextForWords("\"open end"), ElementsAre("open end"));
  EXPECT_THAT(SplitDelimitedText("", '^'), ElementsAre());

  const std::vector<std::string> list = {"", "a", "", "b"};
  EXPECT_EQ(GetNthNonEmptyString(list, 2), "b");
  EXPECT_EQ(GetNthNonEmptyString(list, 3), "");
  EXPECT_EQ(GetNthNonEmptyString(list, 0), "");
}

TEST(Text, ParseParenthesizedExpression) {
  const struct {
    std::string expression, inner;
    bool is_not;
    std::size_t close;
  } cases[] = {
      {"NOT (A = 'x)' OR B = 1) AND C", "A = 'x)' OR B = 1", true, 22},
      {" not (A)", "A", true, 7},
      {"NOTE (A)", "A", false, 7},
      {"((A) OR (B)) AND (C)", "(A) OR (B)", false, 11},
      // Each parenthesis outside of literals counts, wherever the literals are.
      {"(A = 'x' AND (B = 'it''s )') AND D)", "A = 'x' AND (B = 'it''s )') AND D", false, 34},
      {"A = '(' AND (B)", "", false, kNone},
      {"(A", "", false, kNone},
      {"A", "", false, kNone},
  };
  for (const auto& c : cases) {
    const ParenthesizedExpression found = ParseParenthesizedExpression(c.expression);
    EXPECT_EQ(found.inner, c.inner) << c.expression;
    EXPECT_EQ(found.is_not, c.is_not) << c.expression;
    EXPECT_EQ(found.close, c.close) << c.expression;
  }
}

TEST(Text, CharacterClasses) {
  EXPECT_TRUE(HasLetterDigitAndSymbol("p\u00e4ss1!"));
  EXPECT_TRUE(HasLetterDigitAndSymbol("\u00e41 "));
  EXPECT_FALSE(HasLetterDigitAndSymbol("pass1"));
  EXPECT_FALSE(HasLetterDigitAndSymbol("pass!"));
  EXPECT_FALSE(HasLetterDigitAndSymbol("123!"));
  EXPECT_FALSE(ContainsDigit(""));

  EXPECT_EQ(ExtractDigits("(030) 12-3\u0663"), "030123");
  EXPECT_EQ(KeepAlphaNumericAndPercent("Z\u00fcrich 5%, a_b"), "Zrich5%ab");
  EXPECT_EQ(ExtractAlphaNumericUpper("ct-1 \u00fcb"), "CT1B");
}

TEST(Text, HexCodes) {
  EXPECT_EQ(HexCodeToInt(" $1f "), 31);
  EXPECT_EQ(HexCodeToInt("FFFFFFFF"), -1);
  for (const char* text : {"", "$", "xyz", "1 2", "0x10", "-1", "100000000"}) {
    EXPECT_THROW(HexCodeToInt(text), EConvertError) << text;
  }
  EXPECT_EQ(HexCodeListToString("0052\\0054\\zz\\00E9 \"0021\"\\0020", '\\'), "RT\u00e9!");
  EXPECT_EQ(HexCodeListToString("D83D\\DE00", '\\'), "\U0001F600");
}

TEST(Text, CaseMappingKeepsTheCharacterCount) {
  EXPECT_EQ(ZRUpperCase("stra\u00dfe \u00e9\u0436i"), "STRA\u00dfE \u00c9\u0416I");
  EXPECT_EQ(ZRLowerCase("\u00c9\u0416I"), "\u00e9\u0436i");
}

TEST(Text, Compares) {
  const struct {
    std::string a, b;
    int expected, without_accents;
  } cases[] = {
      {"abc", "ABC", 0, 0},        {"a", "B", -1, -1},     {"B", "a", 1, 1},
      {"\u00e9", "\u00c9", 0, 0},  {"e", "\u00e9", -1, 0}, {"\u00e9", "f", -1, -1},
      {"\u3042", "\u30a2", -1, 0},  // the same sound in two syllabaries: two names
      {"", "a", -1, -1},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(CompareTextInvariant(c.a, c.b), c.expected) << c.a << " " << c.b;
    EXPECT_EQ(ZRCompareText(c.a, c.b), c.expected) << c.a << " " << c.b;
    EXPECT_EQ(CompareTextIgnoreAccents(c.a, c.b), c.without_accents) << c.a << " " << c.b;
  }
}

// Where the language leaves them out when it sorts, too.
TEST(Text, PointsAndBlanksCount) {
  const UserLocale here("th_TH");
  EXPECT_NE(ZRCompareText("1.2", "12"), 0);
  EXPECT_NE(ZRCompareText("A B", "AB"), 0);
}

TEST(Text, NamesAreTheSameInEveryLanguage) {
  const UserLocale here("tr_TR");
  EXPECT_EQ(CompareTextIgnoreAccents("SMITH", "Smith"), 0);
  EXPECT_EQ(CompareTextIgnoreAccents("M\u00fcller", "MULLER"), 0);
  EXPECT_EQ(CompareTextIgnoreAccents("Y\u0131ld\u0131z", "YILDIZ"), 0);
}

TEST(Text, NamesAreSpelledAlikeWithoutLettersThatDevicesLack) {
  const struct {
    const char *a, *b;
    bool alike;
  } cases[] = {
      {"O'Brien", "OBRIEN", true},
      {"O’Brien", "O'BRIEN", true},
      {"D´Angelo", "D'ANGELO", true},  // as many type it
      {"García López", "GARCIA-LOPEZ", true},
      {"Müller", "MUELLER", true},
      {"Müller", "Muller", true},
      {"Søgård", "SOEGAARD", true},
      {"Søgård", "SOGARD", true},
      {"Đurić", "DJURIC", true},
      {"Đurić", "DURIC", true},
      {"Þórðarson", "THORDARSON", true},
      {"Müller", "Möller", false},
      {"Meyer", "Meier", false},
      {"Brien", "O'Brien", false},
  };
  for (const auto& c : cases) EXPECT_EQ(IsSpelledAlike(c.a, c.b), c.alike) << c.a << " " << c.b;
}

TEST(Text, DecodesBytesFromOutside) {
  const std::string bytes(
      "\xEF\xBB\xBF"
      "A\0B\xFF",
      7);
  EXPECT_EQ(UTF8BytesToString(AsBytes(bytes)), "AB\uFFFD");
  EXPECT_EQ(GetStringFromUTF8MemoryStream(AsBytes(bytes)), std::string("A\0B\uFFFD", 6));
  EXPECT_EQ(UTF8BytesToString({}), "");
}

TEST(TextLists, DelimitedList) {
  TZRDelimitedStringList list;
  list.AddString("");
  list.AddString("");
  EXPECT_EQ(list.GetDelimitedText(), "");
  list.AddString("b");
  EXPECT_EQ(list.GetDelimitedText(), ", , b");

  using enum TZRDelimitedStringList::Duplicates;
  const auto sorted = [](auto duplicates) {
    TZRDelimitedStringList sorted_list("|", true, duplicates);
    for (const char* text : {"b", "a", "B"}) sorted_list.AddString(text);
    return sorted_list.GetDelimitedText();
  };
  EXPECT_EQ(sorted(Ignore), "a|b");
  EXPECT_EQ(sorted(Accept), "a|B|b");
  EXPECT_THROW(sorted(Error), std::invalid_argument);
}

TEST(TextLists, ProminentStringIsTheFirstOfTheMostFrequent) {
  TZRStringCounter counter;
  EXPECT_EQ(counter.ProminentString(), "");
  for (const char* text : {"a", "a", "b", "b", "b", "c", "c", "c"}) counter.AddString(text);
  EXPECT_EQ(counter.ProminentString(), "b");
  EXPECT_EQ(counter.Count("a"), 2);
  EXPECT_EQ(counter.Count("A"), 0);
}

}  // namespace
}  // namespace station
