/*
 * Checks how person names and addresses are taken apart, compared, searched and put together
 * again. A name may come from DICOM text, from a stored value or from the form shown to users, and
 * each way in has its own rules for choosing the parts. In DICOM text "^" separates the parts of a
 * name and "=" its spellings. Most tests read a text into an object and compare what that object
 * writes back.
 */
#include "data/dicomtypes/person_name.h"

#include <gtest/gtest.h>

#include "data/dicomtypes/address.h"

namespace station {
namespace {

TEST(PersonName, FullNames) {
  // The parts are family, given and middle name, prefix and suffix; a sixth is dropped, as are
  // empty ones at the end. The display form puts the suffix before the prefix and uses the first
  // spelling that isn't blank. "==" stays in the full name although nothing can be shown for it.
  const struct {
    std::string text, full_name, display_name;
  } cases[] = {
      {"Smith^John^^^", "Smith^John", "Smith, John"},
      {" Smith , John ", "Smith^John", "Smith, John"},
      {"Smith^John^A^Dr^Jr^dropped", "Smith^John^A^Dr^Jr", "Smith, John A Jr Dr"},
      {"Smith^^A", "Smith^^A", "Smith, A"},
      {"^John^A", "^John^A", "John A"},
      {"^^^Dr", "^^^Dr", "Dr"},
      {"Yamada^Tarou=\u5c71\u7530^\u592a\u90ce=x^y", "Yamada^Tarou=\u5c71\u7530^\u592a\u90ce=x^y",
       "Yamada, Tarou"},
      {"=\u5c71\u7530^\u592a\u90ce", "=\u5c71\u7530^\u592a\u90ce", "\u5c71\u7530, \u592a\u90ce"},
      {"", "", ""},
      {"==", "==", ""},
  };
  for (const auto& [text, full_name, display_name] : cases) {
    const TZRDicomName name = TZRDicomName::FromFullName(text);
    EXPECT_EQ(name.FullName(), full_name);
    EXPECT_EQ(name.DisplayName(), display_name);
    EXPECT_EQ(name.IsNameBlank(), display_name.empty());
  }

  std::string empty_groups;  // as a hostile file may hold them
  // That makes 600,000 characters, enough to overwhelm a parser that calls itself for each group.
  for (int i = 0; i < 300000; ++i) empty_groups += "=^";
  EXPECT_TRUE(TZRDicomName::FromFullName(empty_groups).IsNameBlank());
}

TEST(PersonName, OneNameWhateverTheDeviceWrites) {
  // A filled second spelling wins over the others. Where it is missing or blank, the text is kept
  // as it was stored.
  const std::pair<const char*, const char*> names[] = {
      {"Yamamoto^Taro=山本^太郎=やまもと^たろう", "山本^太郎"},
      {"=李^明", "李^明"},
      {"山本^太郎", "山本^太郎"},
      {"Smith^John==", "Smith^John=="},
      {"Smith^John=^", "Smith^John=^"},
  };
  for (const auto& [stored, name] : names) {
    EXPECT_EQ(TZRDicomName::FromStoredName(stored).FullName(), name);
  }
}

TEST(PersonName, DisplayNames) {
  EXPECT_EQ(TZRDicomName::FromDisplayName("Smith, John A Jr Dr").FullName(), "Smith^John^A^Dr^Jr");
  // Several prefixes are collected into one part.
  EXPECT_EQ(TZRDicomName::FromDisplayName("Smith, John  A Jr Prof Dr").Prefix, "Prof Dr");
  // Without a comma the whole text is the family name.
  EXPECT_EQ(TZRDicomName::FromDisplayName("van Smith").FullName(), "van Smith");
}

TEST(PersonName, SameName) {
  const TZRDicomName name = TZRDicomName::FromFullName("Smith^John");
  EXPECT_TRUE(name.IsSameName(TZRDicomName::FromFullName("SMITH^JOHN")));
  // Case and further spellings don't count, but a middle name does.
  EXPECT_TRUE(name.IsSameName(TZRDicomName::FromFullName("Smith^John=x")));
  EXPECT_TRUE(name.IsSameName(TZRDicomName::FromFullName("SMITH^JOHN==")));
  EXPECT_FALSE(name.IsSameName(TZRDicomName::FromFullName("Smith^John^A")));
}

TEST(PersonName, MatchSearch) {
  // Without a separator the given name comes first, so "john smi" is found and "smith john" isn't.
  // With "^" each part may match anywhere within its own name, as in "mit^oh". A blank search
  // finds nobody.
  const struct {
    std::string name, search;
    bool expected;
  } cases[] = {
      {"Smith^John", "john smi", true},     {"Smith^John", "SMITH,JO", true},
      {"Smith^John", "smith, jo", true},    {"Smith^John", "^JOHN", true},
      {"Smith^John", "mit^oh", true},       {"Smith^John", "smith^jim", false},
      {"Smith^John", "smith john", false},  {"Smith^John", "", false},
      {"Smith^John", " ", false},           {"van der Berg^Jan", "van der berg, j", true},
      {"M\u00fcller^J", "m\u00dcLL", true},
  };
  for (const auto& [name, search, expected] : cases) {
    EXPECT_EQ(TZRDicomName::FromFullName(name).MatchSearch(search), expected) << search;
  }
}

TEST(PersonName, Patterns) {
  constexpr std::string_view kAll = "%LASTNAME%, %FIRSTNAME% %MIDDLENAME% %SUFFIX% %PREFIX%";
  const struct {
    std::string name;
    std::string_view pattern;
    std::string expected;
  } cases[] = {
      {"Smith^John", kAll, "Smith, John"},
      {"Smith^John^^^Jr", kAll, "Smith, John Jr"},
      {"^John", kAll, "John"},
      {"", kAll, ""},
      {"Smith^John", "Dr. %lastname% (%FirstName%) at work", "Dr. Smith (John"},
  };
  for (const auto& [name, pattern, expected] : cases) {
    EXPECT_EQ(FormatDicomName(TZRDicomName::FromFullName(name), pattern), expected);
  }
  const auto initials = [](std::string_view name) {
    return FormatDicomNameWithInitials(TZRDicomName::FromFullName(name), "%FIRSTNAME%.%LASTNAME%.");
  };
  // An initial is a whole character: this one takes two bytes in UTF-8.
  EXPECT_EQ(initials("\u00d6berg^John"), "J.\u00d6.");
  // The dot of the missing first name goes with it.
  EXPECT_EQ(initials("Smith"), "S.");
}

TEST(Address, SplitsAndJoins) {
  // The last three of four or more parts are town, state and zip code; those before them are
  // joined into the street, without empty ones. Two parts are read from the front instead, so
  // "Town" stays the town. If all is blank, the result is empty and not "^^^".
  const struct {
    std::string text, street, zip, rebuilt;
  } cases[] = {
      {"5 Main St^Town^NY^12345", "5 Main St", "12345", "5 Main St^Town^NY^12345"},
      {"House^5 Main St^Town^NY^12345", "House, 5 Main St", "12345",
       "House, 5 Main St^Town^NY^12345"},
      {"5 Main St^^Town^NY^12345", "5 Main St", "12345", "5 Main St^Town^NY^12345"},
      {"5 Main St^Town", "5 Main St", "", "5 Main St^Town^^"},
      {"\"House\" 5^Town^NY^1", "\"House\" 5", "1", "\"House\" 5^Town^NY^1"},
      {"", "", "", ""},
      {"^^^", "", "", ""},
  };
  for (const auto& [text, street, zip, rebuilt] : cases) {
    const TDicomAddress address = TDicomAddress::FromFullAddress(text);
    EXPECT_EQ(address.StreetAddress, street);
    EXPECT_EQ(address.ZipCode, zip);
    EXPECT_EQ(address.FullAddress(), rebuilt);
  }
}

}  // namespace
}  // namespace station
