/*
 * Checks how DICOM texts pass between the character sets that datasets declare and UTF-8.
 * CharacterSet converts single strings; the later tests work a level higher, through the DCM
 * functions on whole objects, where received texts and newly written ones lie side by side. They
 * compare two views of an element: what a caller reads as UTF-8, and the bytes that are stored.
 * DCMConvertToOriginalCharacterSet is the step that brings an object back to one declared set
 * before it leaves.
 */
#include "dicomlib/charset.h"

#include <gtest/gtest.h>

#include "dcmtk/dcmdata/dctk.h"
#include "quennic.hpp"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

// One text in two forms. Where a test converts away from UTF-8, stored holds the UTF-8 input and
// text what is read back after the conversion.
struct Case {
  // The values of Specific Character Set, parted by backslashes. A leading backslash leaves the
  // first value empty, which stands for the default set, with the code extensions after it.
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
    {"\\ISO 2022 IR 87", "Takahashi=\x1b$B|b66\x1b(B", "Takahashi=髙橋"},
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
    // What comes back is compared by meaning and not by bytes, as a text with ISO 2022 escapes can
    // be written in more than one way.
    const std::optional<std::string> back = set.from_utf8(c.text);
    ASSERT_TRUE(back);
    EXPECT_EQ(set.to_utf8(*back), c.text);
    EXPECT_EQ(set.to_utf8(c.text), c.text) << "a text that is in UTF-8 whatever the set says";
  }
}

// What writers mean when they do not keep to the set that they declare, and what only looks so.
TEST(CharacterSets, AreReadAsTheyWereMeant) {
  // F6 alone is no UTF-8, so it is read as ö, and 92 and 96 are the apostrophe and the dash of
  // Windows-1252. E9 83 starts a character that was cut off; it is dropped and the rest stays
  // UTF-8. The last five are well-formed UTF-8 by chance: D0 BB and CE B0 would be a Cyrillic and
  // a Greek letter, yet in GB18030 they are a Chinese name. Being well-formed is thus no proof by
  // itself.
  const Case cases[] = {
      {"ISO_IR 192", "Jod-Allergie m\xf6glich", "Jod-Allergie möglich"},
      {"ISO_IR 192", "Andr\xe9", "André"},
      {"ISO_IR 192", "O\x92\x42rien", "O’Brien"},
      {"ISO_IR 100", "O\x92\x42rien^Zo\xeb", "O’Brien^Zoë"},
      {"", "Knie \x96 links", "Knie – links"},
      {"ISO_IR 192", "Knie \xc2\x96 links", "Knie – links"},  // converted by another archive
      {"ISO_IR 192", "山本^太\xe9\x83", "山本^太"},
      {"ISO_IR 13", "\x8eR\x96{^\x91\xbe\x98Y", "山本^太郎"},
      {"ISO-IR 144", "\xbb\xee\xda", "Люк"},
      {"ISO_2022_IR_87", "\x1b$B|b66\x1b(B", "髙橋"},
      {"ISO_IR 87", "\x1b$B|b66\x1b(B", "髙橋"},
      {"ISO_IR 203", "\xbd\xa4", "œ€"},
      {"\\ISO 2022 IR 149", "\x1b$)C\xfb\xf3^\xd1\xce\xd4\xd7", "洪^吉洞"},
      {"\\ISO 2022 IR 149", "\xc8\xab^\xc8\xa3", "홍^호"},
      {"\\ISO 2022 IR 87", "\x1b$B|b66\x1b(B", "髙橋"},
      // well-formed UTF-8, all of them
      {"GB18030", "\xd0\xbb^\xce\xb0", "谢^伟"},
      {"ISO_IR 166", "\xe0\xb4\xaa", "เดช"},
      {"ISO_IR 101", "M\xec\xb9\xbb\x61n", "Měšťan"},
      {"ISO_IR 13", "\xc5\xb2\xc4\xb3", "ﾅｲﾄｳ"},
      {"ISO_IR 127", "\xc2\x96", "آ–"},
  };
  for (const Case& c : cases) EXPECT_EQ(CharacterSet(c.terms).to_utf8(c.stored), c.text) << c.terms;
}

TEST(CharacterSets, LeaveOutWhatMeansNothingAndRefuseWhatTheyLack) {
  EXPECT_EQ(CharacterSet("GB18030").to_utf8("a\xff\xff z"), "a z");
  EXPECT_EQ(CharacterSet("ISO_IR 126").to_utf8("\xc4\xff"), "Δ");
  // A character that the set lacks makes the whole conversion fail, so no replacement sign gets
  // into a text unnoticed.
  EXPECT_FALSE(CharacterSet("ISO_IR 100").from_utf8("王"));
  EXPECT_FALSE(CharacterSet("GBK").from_utf8("䶮"));
  EXPECT_FALSE(CharacterSet("GBK").from_utf8("€"));
  EXPECT_EQ(CharacterSet("GBK").from_utf8("王"), "\xcd\xf5");
  const auto rare = CharacterSet("\\ISO 2022 IR 87\\ISO 2022 IR 159").from_utf8("濵");
  EXPECT_TRUE(rare && rare->starts_with("\x1b$(D")) << "makers' codes are for what no set has";
  EXPECT_FALSE(CharacterSet("\\ISO 2022 IR 87").from_utf8("สมชาย"));
  EXPECT_FALSE(CharacterSet("\\ISO 2022 IR 13").from_utf8("Müller"));
  EXPECT_FALSE(CharacterSet("\\ISO 2022 IR 87").from_utf8("ﾔﾏﾀﾞ"));
}

// Gives each test a new object and two ways to fill it: put goes through the library's own
// functions, while receive writes the bytes with DCMTK alone. The difference matters because the
// library has to know which texts it has written itself.
class StoredTexts : public testing::Test {
 protected:
  void put(const char* terms, const char* name) {
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0005, terms);
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, name);
  }
  // As a device wrote it.
  void receive(const char* terms, const char* name) {
    dataset->putAndInsertString(DCM_SpecificCharacterSet, terms);
    dataset->putAndInsertString(DCM_PatientName, name);
  }
  const char* name() { return DCMGetDICOMTagStr(dataset, 0x0010, 0x0010); }
  const char* stored(DcmItem* item, uint16_t group, uint16_t element) {
    const char* text = nullptr;
    // Reads the bytes as they lie in the element, without conversion. A test that writes to the
    // element afterwards copies the text first.
    DCMReadTagStr(item, group, element, &text);
    return text;
  }

  // Must stay above dataset, whose initializer uses it and which points into it.
  ObjectOwner object{DCMNewDDO()};
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
};

TEST_F(StoredTexts, NamesInOtherSetsAreReadAsTheirIdeographicPart) {
  // A name has up to three parts, parted by =: alphabetic, ideographic and phonetic. In GB18030
  // the reader gets the second; in UTF-8 it gets the whole value.
  put("GB18030", "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab");
  EXPECT_STREQ(name(), "王^小东");
  put("ISO_IR 192", "Wang^XiaoDong=王^小东");
  EXPECT_STREQ(name(), "Wang^XiaoDong=王^小东");
  put("GB18030", "\xcd\xf5^\xd0\xa1\xb6\xab");
  EXPECT_STREQ(name(), "王^小东");
}

TEST_F(StoredTexts, AreReadAlsoWhereADeviceHasFilledUpTheNameOfTheirSetWithAZero) {
  // The length of 8 takes the zero after the 7 characters of GB18030 into the value; without it
  // the string would end before the zero.
  dataset->putAndInsertString(DCM_SpecificCharacterSet, "GB18030\0", Uint32{8});
  dataset->putAndInsertString(DCM_PatientName, "\xcd\xf5^\xd0\xa1\xb6\xab");
  EXPECT_STREQ(name(), "王^小东");
}

TEST_F(StoredTexts, WritingBackWhatWasReadKeepsAllPartsOfAName) {
  put("GB18030", "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab");
  const std::string before = stored(dataset, 0x0010, 0x0010);
  // The text equals what a reader was given, so it counts as unchanged and the alphabetic part
  // stays. Wang^X below is different and replaces all parts.
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "王^小东");
  EXPECT_EQ(stored(dataset, 0x0010, 0x0010), before);
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Wang^X");
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "Wang^X");
}

TEST_F(StoredTexts, KanjiThatHoldDelimitersSplitNoName) {
  for (const char* read : {"山本^秀夫", "松本^秀夫"}) {
    const std::string stored_name =
        *CharacterSet("\\ISO 2022 IR 87")
             .from_utf8("Yamamoto^Hideo=" + std::string(read) + "=やまもと");
    receive("\\ISO 2022 IR 87", stored_name.c_str());
    EXPECT_STREQ(name(), read);
    DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, read);
    EXPECT_EQ(stored(dataset, 0x0010, 0x0010), stored_name);
  }
}

TEST_F(StoredTexts, OfSeveralPeopleNameThemAll) {
  // The choice of the part is made for each person: the first and third give their ideographic
  // one, while Smith^John has none and is read whole. Writing that list back has to find the parts
  // left out again, even the x of the third.
  const std::string stored_names =
      "Wang^XiaoDong=\xcd\xf5^\xd0\xa1\xb6\xab\\Smith^John\\Li^Ming=\xc0\xee^\xc3\xf7=x";
  dataset->putAndInsertString(DCM_SpecificCharacterSet, "GB18030");
  dataset->putAndInsertString(DCM_PhysiciansOfRecord, stored_names.c_str());
  EXPECT_STREQ(DCMGetDICOMTagStr(dataset, 0x0008, 0x1048), "王^小东\\Smith^John\\李^明");
  DCMSetDICOMTagStr(dataset, 0x0008, 0x1048, "王^小东\\Smith^John\\李^明");
  EXPECT_EQ(stored(dataset, 0x0008, 0x1048), stored_names);
}

TEST_F(StoredTexts, SwitchBackOnlyWhereTheirKindIsParted) {
  const struct {
    // The kind decides where an escape ends: in a person name at ^ and = too, in a description at
    // the backslash, in comments at the line end, where a backslash is plain text. D4 D0 is да
    // while the escape holds and ÔÐ after it.
    DcmTagKey tag;
    const char* stored;
    const char* text;
  } cases[] = {
      // "да" in the Cyrillic set; Latin letters where that has ended
      {DCM_PatientName, "\x1b-L\xd4\xd0=\xd4\xd0^\x1b-L\xd4\xd0", "ÔÐ^да"},
      {DCM_StudyDescription, "\x1b-L\xd4\xd0=\xd4\xd0^\xd4\xd0\\\xd4\xd0", "да=да^да\\ÔÐ"},
      {DCM_PatientComments, "\x1b-L\xd4\xd0=\xd4\xd0\\\xd4\xd0\r\n\xd4\xd0", "да=да\\да\r\nÔÐ"},
  };
  receive("ISO 2022 IR 100\\ISO 2022 IR 144", "");
  for (const auto& c : cases) dataset->putAndInsertString(c.tag, c.stored);
  const auto expect_texts = [&] {
    for (const auto& c : cases)
      EXPECT_STREQ(DCMGetDICOMTagStr(dataset, c.tag.getGroup(), c.tag.getElement()), c.text);
  };
  expect_texts();
  // The texts are not checked between the two conversions, as in UTF-8 the name would be read with
  // all its parts.
  EXPECT_TRUE(DCMConvertToUTF8CharacterSet(object.get()));
  EXPECT_TRUE(DCMConvertToCharacterSet(object.get(), "ISO 2022 IR 100\\ISO 2022 IR 144"));
  expect_texts();
}

TEST_F(StoredTexts, ANameWithoutAnIdeographicPartIsReadWhole) {
  receive("ISO_IR 100", "M\xfcller^Hans=");
  EXPECT_STREQ(name(), "Müller^Hans=");
}

// Nobody but their owner may know what they mean.
TEST_F(StoredTexts, KeepTheirBytesWhenOthersAreWritten) {
  const std::pair<const char*, const char*> texts[] = {
      {"GB18030", "\xc9\xbd\xff\xff z"},
      {"ISO_IR 192", "Jod-Allergie m\xf6glich"},
      {"ISO_IR 179", "\xd0\xe2"},
  };
  for (const auto& [terms, text] : texts) {
    SCOPED_TRACE(terms);
    receive(terms, text);
    // Writing one text must not cost another its bytes. The first name would lose FF FF on a way
    // through UTF-8 and back.
    DCMSetDICOMTagStr(dataset, 0x0008, 0x1030, "Thorax");
    EXPECT_TRUE(DCMConvertToOriginalCharacterSet(object.get()));
    EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), text);
    EXPECT_STREQ(stored(dataset, 0x0008, 0x0005), terms);
  }
}

TEST_F(StoredTexts, WrittenOnesAreKnownForUtf8WhateverTheyLookLike) {
  receive("GB18030", "\xd0\xbb^\xce\xb0");
  // In UTF-8 this is D0 BB ^ CE B0, byte for byte what the name holds in GB18030. The bytes can't
  // tell the two apart, so the object has to remember which text was written, and so does its
  // copy.
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0090, "л^ΰ");
  const ObjectOwner copy(DCMCopyFileFormat(object.get()));
  for (const ObjectOwner* owner : {&std::as_const(object), &copy}) {
    DcmItem* texts = DCMGetDICOMDataset(owner->get());
    EXPECT_STREQ(DCMGetDICOMTagStr(texts, 0x0008, 0x0090), "л^ΰ");
    EXPECT_TRUE(DCMConvertToOriginalCharacterSet(owner->get()));
    EXPECT_STREQ(DCMGetDICOMTagStr(texts, 0x0008, 0x0090), "л^ΰ");
    EXPECT_STREQ(DCMGetDICOMTagStr(texts, 0x0010, 0x0010), "谢^伟");
  }
}

TEST_F(StoredTexts, AreInTheDeclaredSetWhereverTheObjectGoes) {
  const station::TempFolder folder;
  const std::filesystem::path file = folder / "saved.dcm";
  for (const char* terms : {"GB18030", "ISO_IR 144", ""}) {
    SCOPED_TRACE(terms);
    receive(terms, "A");
    DcmItem* item = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1032, true);
    DCMSetDICOMTagStr(item, 0x0008, 0x0104, "Größe");
    // The prepare call comes first, as its result is the size of the buffer.
    std::vector<char> bytes(DCMPutBufferPrepare(object.get()));
    const ObjectOwner sent(
        DCMGetBuffer(bytes.data(), DCMPutBuffer(object.get(), bytes.data(), bytes.size())));
    DCMSetDICOMTagStr(item, 0x0008, 0x0104, "Größe");
    EXPECT_TRUE(DCMSaveDDO(object.get(), file.c_str()));
    const ObjectOwner saved(DCMReadDDO(file.c_str(), -1));
    for (const ObjectOwner* read : {&sent, &saved}) {
      DcmItem* texts = DCMGetDICOMDataset(read->get());
      // The set is taken from the object that was read, since ISO_IR 144 has no ö or ß and the
      // object must then declare another. A set that lacks the text gives no value and fails the
      // check.
      const CharacterSet declared(DCMGetDICOMTagStr(texts, 0x0008, 0x0005));
      EXPECT_EQ(stored(DCMGetDICOMTagSQ(texts, 0x0008, 0x1032, 0), 0x0008, 0x0104),
                declared.from_utf8("Größe"));
    }
  }
}

TEST_F(StoredTexts, TakeUtf8WhenTheirSetLacksACharacter) {
  receive("ISO_IR 100", "M\xfcller");
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0090, "Žižek");
  // An object declares one set for all its texts, so one name that does not fit Latin-1 takes the
  // others to UTF-8 with it.
  EXPECT_TRUE(DCMConvertToOriginalCharacterSet(object.get()));
  EXPECT_STREQ(stored(dataset, 0x0008, 0x0005), "ISO_IR 192");
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "Müller");
  EXPECT_STREQ(stored(dataset, 0x0008, 0x0090), "Žižek");
}

TEST_F(StoredTexts, ItemsOfSequencesShareTheSetOfTheirDataset) {
  put("ISO_IR 144", "");
  DcmItem* item = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1032, true);
  // The item declares no set of its own; its bytes have to be read by that of the dataset around
  // it.
  DCMSetDICOMTagStr(item, 0x0008, 0x0104, "\xbb\xee\xda");
  EXPECT_STREQ(DCMGetDICOMTagStr(item, 0x0008, 0x0104), "Люк");
}

TEST_F(StoredTexts, OfCopiedItemsMeanTheSameInAnotherSet) {
  receive("ISO_IR 144", "");
  DcmItem* const item = DCMNewDICOMTagSQ(dataset, 0x0040, 0x0275, false);
  item->putAndInsertString(DCM_ScheduledProcedureStepDescription, "\xbb\xee\xda");
  DCMNewDICOMTagSQ(item, 0x0040, 0x0008, false)->putAndInsertString(DCM_CodeMeaning, "\xbb");
  for (const char* terms : {"", "ISO_IR 100", "ISO_IR 144", "ISO_IR 192"}) {
    SCOPED_TRACE(terms);
    const ObjectOwner other(DCMNewDDO());
    DcmItem* const target = DCMGetDICOMDataset(other.get());
    if (*terms) target->putAndInsertString(DCM_SpecificCharacterSet, terms);
    DcmItem* const copy = DCMNewDICOMTagSQ(target, 0x0040, 0x0275, false);
    // The source is Cyrillic and the targets differ in what they declare, so plain copying of the
    // bytes would change what they mean.
    EXPECT_TRUE(DCMCopyItem(item, copy));
    EXPECT_TRUE(DCMConvertToOriginalCharacterSet(other.get()));  // as it is saved
    EXPECT_STREQ(DCMGetDICOMTagStr(copy, 0x0040, 0x0007), "Люк");
    EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMTagSQ(copy, 0x0040, 0x0008, 0), 0x0008, 0x0104), "Л");
    // First an item is copied into one that it holds, then the inner one into its holder. Source
    // and target overlap both times, so a copy that emptied its target before it had read the
    // source would lose texts.
    EXPECT_TRUE(DCMCopyItem(copy, DCMGetDICOMTagSQ(copy, 0x0040, 0x0008, 0)));
    EXPECT_TRUE(DCMCopyItem(DCMGetDICOMTagSQ(copy, 0x0040, 0x0008, 0), copy));
    EXPECT_STREQ(DCMGetDICOMTagStr(copy, 0x0040, 0x0007), "Люк");
  }
}

TEST_F(StoredTexts, AreConvertedAllOrNone) {
  put("\\ISO 2022 IR 87", "Yamada^Tarou=\x1b$B;3ED\x1b(B^\x1b$BB@O:\x1b(B");
  DcmItem* item = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1032, true);
  DCMSetDICOMTagStr(item, 0x0008, 0x0104, "\x1b$B;3ED\x1b(B");
  const std::string long_text(200000, 'x');
  // The kanji comes after 200000 plain characters, so a conversion that judged or copied just the
  // start would be caught.
  DCMSetDICOMTagStr(dataset, 0x0020, 0x4000, (long_text + "\x1b$B;3\x1b(B").c_str());

  // Latin-1 has no kanji. The call returns false, and both the bytes and the declared set stay as
  // they were, so that no dataset is left half in one set and half in another.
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

// One dash from a word processor must not keep names from devices that read no UTF-8.
TEST_F(StoredTexts, GetSimilarSignsWhereASetLacksThem) {
  put("ISO_IR 192", "Müller^Jörg");
  dataset->putAndInsertString(DCM_PatientComments, "Knie – „links“, ≤ 5 µm ∖ ½");
  // The sign ∖ becomes a backslash. In Study Description that would part the value in two, so the
  // conversion is refused; in Patient Comments it is plain text and is used, as the result below
  // shows.
  dataset->putAndInsertString(DCM_StudyDescription, "a∖b");
  EXPECT_FALSE(DCMConvertToCharacterSet(object.get(), "")) << "a backslash would part the text";
  dataset->putAndInsertString(DCM_StudyDescription, "a – b");
  EXPECT_TRUE(DCMConvertToCharacterSet(object.get(), ""));
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "M\xfcller^J\xf6rg");
  EXPECT_STREQ(stored(dataset, 0x0010, 0x4000), "Knie - ,,links\", <= 5 \xb5m \\ \xbd");
  EXPECT_STREQ(stored(dataset, 0x0008, 0x1030), "a - b");

  // The direction mark U+200E and the variation selector U+E0100 are left out, ² becomes ^2, and
  // the Romanian letters with a comma become those with a cedilla, which ISO 8859-2 has.
  const Case cases[] = {
      {"ISO_IR 144", "\u200eЛукʼянов 5 × 3 см²", "Лук'янов 5 x 3 см^2"},
      {"ISO_IR 101", "Ștefănescu Ionuț", "Ştefănescu Ionuţ"},
      {"\\ISO 2022 IR 87", "辻\U000e0100", "辻"},
  };
  for (const Case& c : cases) {
    // The conversion of the round before has changed the declared set, so it is put back to UTF-8
    // each time.
    put("ISO_IR 192", "");
    DCMSetDICOMTagStr(dataset, 0x0010, 0x4000, c.stored.c_str());
    EXPECT_TRUE(DCMConvertToCharacterSet(object.get(), c.terms));
    EXPECT_EQ(DCMGetDICOMTagStr(dataset, 0x0010, 0x4000), c.text);
  }

  // A station that gets the exam must not lose the kanji.
  for (const char* name : {"Łukasz", "Yamada^Tarou=山田^太郎"}) {
    put("ISO_IR 192", name);
    EXPECT_FALSE(DCMConvertToCharacterSet(object.get(), "")) << "letters stay";
  }
}

TEST_F(StoredTexts, GoBackToTheSetThatTheDatasetDeclares) {
  put("ISO_IR 100", "Müller");
  EXPECT_TRUE(DCMConvertToOriginalCharacterSet(object.get()));
  EXPECT_STREQ(stored(dataset, 0x0010, 0x0010), "M\xfcller");
  EXPECT_STREQ(name(), "Müller");
}

TEST_F(StoredTexts, GoBackToTheSetThatTheyCameIn) {
  for (const char* added : {"Größe", "Žižek"}) {
    SCOPED_TRACE(added);
    receive("ISO_IR 100", "M\xfcller");
    // From here on the dataset itself says ISO_IR 192, so the set it came in has to be remembered
    // elsewhere, and the copy below has to take that along.
    EXPECT_TRUE(DCMConvertToUTF8CharacterSet(object.get()));
    DCMSetDICOMTagStr(dataset, 0x0008, 0x0090, added);
    const ObjectOwner copy(DCMCopyFileFormat(object.get()));
    EXPECT_TRUE(DCMConvertToOriginalCharacterSet(copy.get()));
    DcmItem* texts = DCMGetDICOMDataset(copy.get());
    // Größe fits Latin-1, and the object goes back; Žižek does not, and all of the object stays in
    // UTF-8.
    const bool fits = CharacterSet("ISO_IR 100").from_utf8(added).has_value();
    EXPECT_STREQ(stored(texts, 0x0008, 0x0005), fits ? "ISO_IR 100" : "ISO_IR 192");
    EXPECT_STREQ(stored(texts, 0x0010, 0x0010), fits ? "M\xfcller" : "Müller");
    EXPECT_STREQ(DCMGetDICOMTagStr(texts, 0x0008, 0x0090), added);
  }
}

TEST(Merging, KeepsAllPartsOfANameThatTheSourceRepeats) {
  const ObjectOwner source(DCMNewDDO()), target(DCMNewDDO());
  const std::string name = "\x1b$B;3K\\\x1b(B^\x1b$B=(IW\x1b(B";  // 山本^秀夫
  for (const auto& [object, text] :
       {std::pair(&source, name), std::pair(&target, "Yamamoto^Hideo=" + name)}) {
    DcmItem* dataset = DCMGetDICOMDataset(object->get());
    dataset->putAndInsertString(DCM_SpecificCharacterSet, "\\ISO 2022 IR 87");
    dataset->putAndInsertString(DCM_PatientName, text.c_str());
  }
  EXPECT_TRUE(DCMMergeDatasetToDataset(source.get(), target.get()));
  const char* merged = nullptr;
  EXPECT_TRUE(DCMReadTagStr(DCMGetDICOMDataset(target.get()), 0x0010, 0x0010, &merged));
  EXPECT_EQ(merged, "Yamamoto^Hideo=" + name);

  // Foreigners in Japan.
  DcmItem* const dataset = DCMGetDICOMDataset(target.get());
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Smith^John==スミス^ジョン");
  for (const char* text : {"Smith^John", "Smith^Joan"}) {
    // John has to come before Joan: the same alphabetic part keeps the phonetic one, while a
    // different one replaces the whole name, after which no phonetic part would be left to keep.
    DCMSetDICOMTagStr(DCMGetDICOMDataset(source.get()), 0x0010, 0x0010, text);
    EXPECT_TRUE(DCMMergeDatasetToDataset(source.get(), target.get()));
    EXPECT_EQ(DCMGetDICOMTagStr(dataset, 0x0010, 0x0010),
              text == std::string("Smith^John") ? "Smith^John==スミス^ジョン" : std::string(text));
  }
}

TEST(Merging, KeepsTheCharacterSetIfTheSourceNamesNone) {
  const ObjectOwner source(DCMNewDDO()), target(DCMNewDDO());
  DCMSetDICOMTagStr(DCMGetDICOMDataset(source.get()), 0x0008, 0x0005, "");
  DCMSetDICOMTagStr(DCMGetDICOMDataset(target.get()), 0x0008, 0x0005, "ISO_IR 100");
  // Taking over the source's empty value would change how the texts already in the target are
  // read.
  EXPECT_TRUE(DCMMergeDatasetToDataset(source.get(), target.get()));
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMDataset(target.get()), 0x0008, 0x0005), "ISO_IR 100");
}

TEST(Merging, CopiesAllButTheIdentityOfTheObject) {
  const ObjectOwner source(DCMNewDDO()), target(DCMNewDDO());
  DcmItem* from = DCMGetDICOMDataset(source.get());
  DcmItem* to = DCMGetDICOMDataset(target.get());
  EXPECT_FALSE(DCMMergeDatasetToDataset(source.get(), target.get())) << "an empty source";
  // No source at all means that there is nothing to do, which succeeds, unlike an empty source.
  EXPECT_TRUE(DCMMergeDatasetToDataset(nullptr, target.get()));

  DCMSetDICOMTagStr(from, 0x0010, 0x0020, "new");
  DCMSetDICOMTagStr(from, 0x0008, 0x0018, "9.9");
  DCMSetDICOMTagStr(from, 0x0020, 0x0013, "99");
  DCMSetDICOMTagStr(from, 0x0008, 0x0005, "ISO_IR 100");
  DCMSetDICOMTagStr(from, 0x0010, 0x0010, "M\xfcller");
  DCMSetDICOMTagStr(from, 0x0008, 0x0090, "山田^太郎");
  DCMSetDICOMTagStr(to, 0x0010, 0x0020, "old");
  DCMSetDICOMTagStr(to, 0x0008, 0x0018, "1.1");
  // The two sets differ, so copied bytes would change their meaning: FC is ü in Latin-1 but not in
  // the Cyrillic set. Müller and Люк both have to be readable after the merge.
  DCMSetDICOMTagStr(to, 0x0008, 0x0005, "ISO_IR 144");
  DCMSetDICOMTagStr(to, 0x0008, 0x0090, "Yamada^Tarou=山田^太郎");
  DCMSetDICOMTagStr(to, 0x0008, 0x1030, "\xbb\xee\xda");

  EXPECT_TRUE(DCMMergeDatasetToDataset(source.get(), target.get()));
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0010, 0x0020), "new");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x0018), "1.1");
  // The instance number, like the instance UID, belongs to one object and is not taken over, even
  // though the target has none.
  EXPECT_FALSE(DCMTagItemPresent(to, 0x0020, 0x0013));
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0010, 0x0010), "Müller");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x1030), "Люк");
  EXPECT_STREQ(DCMGetDICOMTagStr(to, 0x0008, 0x0090), "Yamada^Tarou=山田^太郎");
}

}  // namespace
}  // namespace quennic
