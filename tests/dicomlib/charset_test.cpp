#include "dicomlib/charset.h"

#include <gtest/gtest.h>

#include "quennic.hpp"

namespace quennic {
namespace {

struct Case {
  const char* terms;
  std::string stored;
  std::string text;
};

// The names of PS3.5, annexes H to K, and others.
const Case kCases[] = {
    {"ISO_IR 100", "M\xfcller^Hans", "Müller^Hans"},
    {"", "M\xfcller^Hans", "Müller^Hans"},
    {"ISO_IR 101", "Wa\xb3\xeasa", "Wałęsa"},
    {"ISO_IR 126", "\xc4\xe9\xef\xed\xf5\xf3\xe9\xef\xf2", "Διονυσιος"},
    {"ISO_IR 127", "\xe2\xc8\xc7\xe6\xea^\xe4\xe6\xd2\xc7\xd1", "قباني^لنزار"},
    {"ISO_IR 144", "\xbb\xee\xda\x63\x65\xdc\xd1yp\xd3", "Люкceмбypг"},
    {"ISO_IR 138", "\xf9\xf8\xe5\xef^\xe3\xe1\xe5\xf8\xe4", "שרון^דבורה"},
    {"ISO_IR 166", "\xca\xc1\xaa\xd2\xc2", "สมชาย"},
    {"ISO_IR 192", "Wang^XiaoDong=王^小东=", "Wang^XiaoDong=王^小东="},
    {"GB18030", "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab=", "Wang^XiaoDong=王^小东="},
    {"\\ISO 2022 IR 87",
     "Yamada^Tarou=\x1b$B;3ED\x1b(B^\x1b$BB@O:\x1b(B=\x1b$B$d$^$@\x1b(B^\x1b$B$?$m$&\x1b(B",
     "Yamada^Tarou=山田^太郎=やまだ^たろう"},
    {"ISO 2022 IR 13\\ISO 2022 IR 87",
     "\xd4\xcf\xc0\xde^\xc0\xdb\xb3=\x1b$B;3ED\x1b(J^\x1b$BB@O:\x1b(J=\x1b$B$d$^$@\x1b(J^\x1b$B$?$"
     "m$&"
     "\x1b(J",
     "ﾔﾏﾀﾞ^ﾀﾛｳ=山田^太郎=やまだ^たろう"},
    {"\\ISO 2022 IR 149",
     "Hong^Gildong=\x1b$)C\xfb\xf3^\x1b$)C\xd1\xce\xd4\xd7=\x1b$)C\xc8\xab^\x1b$)C"
     "\xb1\xe6\xb5\xbf",
     "Hong^Gildong=洪^吉洞=홍^길동"},
    {"\\ISO 2022 IR 58",
     "Zhang^XiaoDong=\x1b$)A\xd5\xc5^\x1b$)A\xd0\xa1\xb6\xab=", "Zhang^XiaoDong=张^小东="},
};

TEST(CharacterSets, LeadToUtf8AndBack) {
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.terms);
    const CharacterSet set(c.terms);
    EXPECT_EQ(set.to_utf8(c.stored), c.text);
    const std::optional<std::string> back = set.from_utf8(c.text);
    ASSERT_TRUE(back);
    EXPECT_EQ(set.to_utf8(*back), c.text);
    EXPECT_EQ(set.to_utf8(c.text), c.text) << "a text that is in UTF-8 whatever the set says";
  }
}

TEST(CharacterSets, LeaveOutWhatMeansNothingAndRefuseWhatTheyLack) {
  EXPECT_EQ(CharacterSet("GB18030").to_utf8("a\xff\xff z"), "a z");
  EXPECT_EQ(CharacterSet("ISO_IR 126").to_utf8("\xc4\xff"), "Δ");
  EXPECT_FALSE(CharacterSet("ISO_IR 100").from_utf8("王"));
  EXPECT_FALSE(CharacterSet("\\ISO 2022 IR 87").from_utf8("สมชาย"));
}

class StoredTexts : public testing::Test {
 protected:
  void put(const char* terms, const char* name) {
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0005, terms);
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, name);
  }
  const char* name() { return DCMGetDICOMTagStr(dataset, 0x0010, 0x0010); }
  const char* stored(DcmItem* item, uint16_t group, uint16_t element) {
    const char* text = nullptr;
    DCMReadTagStr(item, group, element, &text);
    return text;
  }

  ObjectOwner object{DCMNewDDO()};
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
};

TEST_F(StoredTexts, NamesInOtherSetsAreReadAsTheirIdeographicPart) {
  put("GB18030", "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab");
  EXPECT_STREQ(name(), "王^小东");
  put("ISO_IR 192", "Wang^XiaoDong=王^小东");
  EXPECT_STREQ(name(), "Wang^XiaoDong=王^小东");
  put("GB18030", "\xcd\xf5^\xd0\xa1\xb6\xab");
  EXPECT_STREQ(name(), "王^小东");
}

TEST_F(StoredTexts, WritingBackWhatWasReadKeepsAllPartsOfAName) {
  put("GB18030", "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab");
  const std::string before = stored(dataset, 0x0010, 0x0010);
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "王^小东");
  EXPECT_EQ(stored(dataset, 0x0010, 0x0010), before);
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Wang^X");
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "Wang^X");
}

TEST_F(StoredTexts, ItemsOfSequencesShareTheSetOfTheirDataset) {
  put("ISO_IR 144", "");
  DcmItem* item = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1032, true);
  DCMSetDICOMTagStr(item, 0x0008, 0x0104, "\xbb\xee\xda");
  EXPECT_STREQ(DCMGetDICOMTagStr(item, 0x0008, 0x0104), "Люк");
}

TEST_F(StoredTexts, AreConvertedAllOrNone) {
  put("\\ISO 2022 IR 87", "Yamada^Tarou=\x1b$B;3ED\x1b(B^\x1b$BB@O:\x1b(B");
  DcmItem* item = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1032, true);
  DCMSetDICOMTagStr(item, 0x0008, 0x0104, "\x1b$B;3ED\x1b(B");
  const std::string long_text(200000, 'x');
  DCMSetDICOMTagStr(dataset, 0x0020, 0x4000, (long_text + "\x1b$B;3\x1b(B").c_str());

  EXPECT_FALSE(DCMConvertToCharacterSet(object.get(), "ISO_IR 100"));
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "Yamada^Tarou=\x1b$B;3ED\x1b(B^\x1b$BB@O:\x1b(B");
  EXPECT_STREQ(stored(dataset, 0x0008, 0x0005), "\\ISO 2022 IR 87");

  EXPECT_TRUE(DCMConvertToUTF8CharacterSet(object.get()));
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "Yamada^Tarou=山田^太郎");
  EXPECT_STREQ(stored(item, 0x0008, 0x0104), "山田");
  EXPECT_STREQ(stored(dataset, 0x0020, 0x4000), (long_text + "山").c_str());
  EXPECT_STREQ(stored(dataset, 0x0008, 0x0005), "ISO_IR 192");

  EXPECT_TRUE(DCMConvertToCharacterSet(object.get(), "GB18030"));
  EXPECT_STREQ(stored(item, 0x0008, 0x0104), "\xc9\xbd\xcc\xef");
}

TEST_F(StoredTexts, GoBackToTheSetThatTheDatasetDeclares) {
  put("ISO_IR 100", "Müller");
  EXPECT_TRUE(DCMConvertToOriginalCharacterSet(object.get()));
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "M\xfcller");
  EXPECT_STREQ(name(), "Müller");
}

TEST(Merging, CopiesAllButTheIdentityOfTheObject) {
  const ObjectOwner source(DCMNewDDO()), target(DCMNewDDO());
  DcmItem* from = DCMGetDICOMDataset(source.get());
  DcmItem* to = DCMGetDICOMDataset(target.get());
  EXPECT_FALSE(DCMMergeDatasetToDataset(source.get(), target.get())) << "an empty source";
  EXPECT_TRUE(DCMMergeDatasetToDataset(nullptr, target.get()));

  DCMSetDICOMTagStr(from, 0x0010, 0x0020, "new");
  DCMSetDICOMTagStr(from, 0x0008, 0x0018, "9.9");
  DCMSetDICOMTagStr(from, 0x0020, 0x0013, "99");
  DCMSetDICOMTagStr(from, 0x0008, 0x0005, "ISO_IR 100");
  DCMSetDICOMTagStr(from, 0x0010, 0x0010, "M\xfcller");
  DCMSetDICOMTagStr(from, 0x0008, 0x0090, "山田^太郎");
  DCMSetDICOMTagStr(to, 0x0010, 0x0020, "old");
  DCMSetDICOMTagStr(to, 0x0008, 0x0018, "1.1");
  DCMSetDICOMTagStr(to, 0x0008, 0x0005, "ISO_IR 144");
  DCMSetDICOMTagStr(to, 0x0008, 0x0090, "Yamada^Tarou=山田^太郎");
  DCMSetDICOMTagStr(to, 0x0008, 0x1030, "\xbb\xee\xda");

  EXPECT_TRUE(DCMMergeDatasetToDataset(source.get(), target.get()));
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0010, 0x0020), "new");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x0018), "1.1");
  EXPECT_FALSE(DCMTagItemPresent(to, 0x0020, 0x0013));
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0010, 0x0010), "Müller");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x1030), "Люк");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x0090), "Yamada^Tarou=山田^太郎");
}

}  // namespace
}  // namespace quennic
