/*
 * Tests the functions that write and read whole groups of attributes at once: patient, study,
 * series, image, look-up tables and reports. Most tests write through a setter, or tag by tag, and
 * then compare what the matching getter or a single tag returns. Beyond the round trip they pin
 * down what happens to outputs without a value, which existing values a setter keeps, how long
 * handed-out texts live, and which character set the dataset ends up in.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"
#include "tests/dicomlib/images.h"

namespace quennic {
namespace {

// Gives each test a new, empty object. The dataset belongs to that object and is fetched from it,
// so object has to be declared first.
class Modules : public testing::Test {
 protected:
  const ObjectOwner object{DCMNewDDO()};
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
};

TEST_F(Modules, ComeBackAsTheyWereWritten) {
  // Sized for DCMGetStudy, which has the most outputs, 18.
  const char* t[18];
  EXPECT_TRUE(
      DCMSetPatient(object.get(), "0", "1", "2", "19990101", "M", "5", "6", "7", "8", "", "10"));
  EXPECT_TRUE(DCMGetPatient(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7],
                            &t[8], &t[9], &t[10]));
  EXPECT_STREQ(t[0], "0");
  EXPECT_STREQ(t[8], "8");
  // An argument written as "" comes back as null, not as an empty text.
  EXPECT_EQ(t[9], nullptr);
  EXPECT_STREQ(t[10], "10");
  EXPECT_TRUE(DCMGetDICOMTagSQ(dataset, 0x0010, 0x0050, 0)) << "made ready without a code";
  // Empty arguments leave the name element in place, but do not wipe the code "8" inside its
  // sequence.
  EXPECT_TRUE(DCMSetPatient(object.get(), "", "", "", "", "", "", "", "", "", "", ""));
  EXPECT_TRUE(DCMTagItemPresent(dataset, 0x0010, 0x0010));
  EXPECT_STREQ(DCMGetDICOMTagStrNested(dataset, 0x0008, 0x0100), "8") << "a code is kept";

  // The ninth and the twelfth argument share one element. The twelfth, "late", wins, and outputs 8
  // and 11 both return it.
  EXPECT_TRUE(DCMSetStudy(object.get(), "1.2", "d", "t", "id", "acc", "ref", "desc", "st", "early",
                          "pr", "adm", "late", "loc", "tr"));
  EXPECT_TRUE(DCMGetStudy(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7],
                          &t[8], &t[9], &t[10], &t[11], &t[12], &t[13], &t[14], &t[15], &t[16],
                          &t[17]));
  EXPECT_STREQ(t[4], "acc");
  EXPECT_STREQ(t[8], "late");
  EXPECT_STREQ(t[11], "late");
  EXPECT_EQ(t[17], nullptr);

  int32_t number = 0;
  EXPECT_TRUE(DCMSetSeries(object.get(), "CT", "1.3", "12", "L", "desc", "HEAD"));
  EXPECT_TRUE(DCMGetSeries(object.get(), &t[0], &t[1], &number, &t[3], &t[4], &t[5]));
  // The number goes in as the text "12" and comes out as an integer.
  EXPECT_EQ(number, 12);
  EXPECT_STREQ(t[5], "HEAD");

  EXPECT_TRUE(DCMSetMPPSSeries(object.get(), "s", "sd", "code", "scheme", "p", "20200101", "10",
                               "pd", "AE", "name"));
  EXPECT_TRUE(DCMGetMPPSSeries(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7],
                               &t[8], &t[9]));
  EXPECT_STREQ(t[2], "code");
  EXPECT_STREQ(t[3], "scheme");
  // Index 1 asks for a second item; null shows that code and scheme were not spread over two.
  EXPECT_EQ(DCMGetDICOMTagSQ(dataset, 0x0040, 0x0008, 1), nullptr) << "both stand in one item";
  EXPECT_TRUE(DCMSetMPPSStudy(object.get(), "class", "1.9", "rp"));
  EXPECT_TRUE(DCMGetMPPSStudy(object.get(), &t[0], &t[1], &t[2]));
  EXPECT_STREQ(t[1], "1.9");
  // An empty UID has to clear the "1.9" from before, or the object would mix the data of two
  // studies.
  EXPECT_TRUE(DCMSetMPPSStudy(object.get(), "other", "", "rp"));
  EXPECT_TRUE(DCMGetMPPSStudy(object.get(), &t[0], &t[1], &t[2]));
  EXPECT_STREQ(t[0], "other");
  EXPECT_EQ(t[1], nullptr) << "of another study";
}

TEST_F(Modules, ClearAllOutputsWithoutAnObject) {
  // Starting from "x" and 7, the null and the 0 below can only come from the call.
  const char* t[6] = {"x", "x", "x", "x", "x", "x"};
  int32_t number = 7;
  EXPECT_FALSE(DCMGetSeries(nullptr, &t[0], &t[1], &number, &t[3], &t[4], &t[5]));
  EXPECT_EQ(t[5], nullptr);
  EXPECT_EQ(number, 0);
}

// What was read is the object's own, and goes as soon as something is written in its place.
TEST_F(Modules, TakeBackTheTextsThatTheyHaveHandedOut) {
  const std::string comments = "Comments that two arguments name", uid = "1.2.3.4.5.6.7.8.9.10.11";
  const char* t[18];
  DCMSetStudy(object.get(), "1.2", "", "", "", "old", "", "", "", "", "", "", comments.c_str(), "",
              "");
  DCMGetStudy(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8], &t[9],
              &t[10], &t[11], &t[12], &t[13], &t[14], &t[15], &t[16], &t[17]);
  // The setter gets pointers into the very elements that it overwrites, so it has to copy its
  // arguments before the first write. Here t[8] and t[11] both name the comments: writing the
  // ninth argument could already free the text that the twelfth still needs.
  DCMSetStudy(object.get(), t[0], t[1], t[2], t[3], "new", t[5], t[6], t[7], t[8], t[9], t[10],
              t[11], t[12], t[13]);
  EXPECT_EQ(text(object, 0x0032, 0x4000), comments);

  DCMSetImageLevel(object.get(), uid.c_str(), "1");
  int32_t number;
  DCMGetImageLevel(object.get(), &t[0], &number, &t[1]);
  // The UID is written to the meta information as well, so the text behind t[0] has to outlive
  // more than one write.
  DCMSetImageLevel(object.get(), t[0], "2");
  EXPECT_EQ(text(object, 0x0002, 0x0003), uid);
  double frame_time;
  DCMGetSOPCommon(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &number, &frame_time);
  DCMSetSOPCommon(object.get(), t[0], t[1], "20200101", t[3], t[4]);
  EXPECT_EQ(text(object, 0x0002, 0x0003), uid);

  DCMSetBasicTextReport(object.get(), "Doe", "1", "Issuer of the ID", "", "", "1", "", "PARTIAL",
                        "", "House^Gregory", "Findings");
  DCMGetBasicTextReport(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8],
                        &t[9], &t[10]);
  // All texts but the last come from the object that is being rewritten.
  DCMSetBasicTextReport(object.get(), t[0], t[1], t[2], t[3], t[4], t[5], t[6], t[7], t[8], t[9],
                        "Other findings");
  EXPECT_STREQ(text(object, 0x0010, 0x0021), "Issuer of the ID");
  EXPECT_STREQ(text(object, 0x0040, 0xA491), "PARTIAL");
}

TEST_F(Modules, HandOutStudyCommentsInBothPlaces) {
  const std::string comments = "Größer werdende Schmerzen im rechten Knie";
  DCMSetDICOMTagStr(dataset, 0x0032, 0x4000, comments.c_str());
  // In ISO_IR 100 an "ö" takes one byte, in the UTF-8 text above it takes two. Both outputs
  // therefore have to be brought back to UTF-8, not just the first.
  ASSERT_TRUE(DCMConvertToCharacterSet(object.get(), "ISO_IR 100"));
  const char* t[18];
  DCMGetStudy(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8], &t[9],
              &t[10], &t[11], &t[12], &t[13], &t[14], &t[15], &t[16], &t[17]);
  EXPECT_EQ(t[8], comments);
  EXPECT_EQ(t[11], comments);
}

// Callers preset what few objects have.
TEST_F(Modules, KeepPresetOutputsThatHaveNoPlace) {
  std::array<const char*, 18> t;
  // Counts over all 18 places, including those that a call was not given.
  const auto kept = [&] {
    return std::ranges::count_if(t, [](auto text) { return text != nullptr; });
  };
  int32_t number = 7;
  // Without an object, outputs 5 and 10 keep their preset; with an object that lacks these
  // elements they become null. Output 4 is cleared and output 8 kept in both cases.
  for (const bool has_object : {false, true}) {
    _DcmFileFormatHnd* from = has_object ? object.get() : nullptr;
    t.fill("preset");
    EXPECT_EQ(DCMGetPatient(from, &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8],
                            &t[9], &t[10]),
              has_object);
    EXPECT_EQ(t[4], nullptr);
    EXPECT_EQ(t[5] != nullptr, !has_object);
    EXPECT_STREQ(t[8], "preset") << "the code of a sequence without items";
    EXPECT_EQ(t[10] != nullptr, !has_object);
  }
  t.fill("preset");
  EXPECT_FALSE(DCMGetStudy(nullptr, &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7], &t[8],
                           &t[9], &t[10], &t[11], &t[12], &t[13], &t[14], &t[15], &t[16], &t[17]));
  // 14 of the 18 outputs are cleared.
  EXPECT_EQ(kept(), 4);
  t.fill("preset");
  EXPECT_FALSE(DCMGetMPPSSeries(nullptr, &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6], &t[7],
                                &t[8], &t[9]));
  // The call gets ten outputs and clears eight. The two it keeps and the eight places it never saw
  // make ten.
  EXPECT_EQ(kept(), 18 - 8);
  // t[8] is not preset anew, so it must have come through the call before as well as this one.
  EXPECT_FALSE(DCMGetImageLevel(nullptr, &t[0], &number, &t[8]));
  EXPECT_STREQ(t[8], "preset");
}

TEST_F(Modules, OfImagesKeepWhatTheyMust) {
  DCMSetDICOMTagStr(dataset, 0x0020, 0x0013, "7");
  // An instance number that is already there wins over the "8" passed here. DCMSetImageLevel,
  // further down, does replace it.
  EXPECT_TRUE(DCMSetGeneralImage(object.get(), "8", "20200101", "1000", "3", "20200102", "1001"));
  EXPECT_STREQ(text(object, 0x0020, 0x0013), "7");
  EXPECT_STREQ(text(object, 0x0008, 0x0022), "20200102");

  DCMSetDICOMTagStr(dataset, 0x0028, 0x1050, "40");
  // The window center stays at 40 although the call brings 50, while the missing intercept is
  // added, written with six decimals.
  EXPECT_TRUE(DCMSetWindowLevel(object.get(), 50, 0, 2, -1024));
  EXPECT_STREQ(text(object, 0x0028, 0x1050), "40");
  EXPECT_STREQ(text(object, 0x0028, 0x1052), "-1024.000000");
  EXPECT_STREQ(text(object, 0x0028, 0x1054), "US");

  // Differs from the next call only in the first unit: 0 is refused, 3 is accepted.
  EXPECT_FALSE(DCMSetUSFrameofReference(object.get(), 1, 2, 3, 4, 0, 3, 0.5, 0.25));
  EXPECT_TRUE(DCMSetUSFrameofReference(object.get(), 1, 2, 3, 4, 3, 3, 0.5, 0.25));
  uint32_t corner[4];
  uint16_t unit[2];
  double delta[2];
  EXPECT_TRUE(DCMGetUSFrameofReference(object.get(), &corner[0], &corner[1], &corner[2], &corner[3],
                                       &unit[0], &unit[1], &delta[0], &delta[1]));
  EXPECT_EQ(corner[3], 4u);
  EXPECT_EQ(delta[1], 0.25);

  const char *uid, *sop_class;
  int32_t number;
  EXPECT_TRUE(DCMSetImageLevel(object.get(), "1.5", "9"));
  EXPECT_STREQ(text(object, 0x0002, 0x0003), "1.5");
  EXPECT_TRUE(DCMGetImageLevel(object.get(), &uid, &number, &sop_class));
  EXPECT_EQ(number, 9);
  DCMRemoveDICOMTag(dataset, 0x0020, 0x0013);
  // A false result does not mean that nothing was filled in: the number is missing, but the UID is
  // still handed out.
  EXPECT_FALSE(DCMGetImageLevel(object.get(), &uid, &number, &sop_class));
  EXPECT_STREQ(uid, "1.5");
}

TEST_F(Modules, SopCommonBringsTheTextsToItsCharacterSet) {
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0005, "ISO_IR 192");
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Müller");
  EXPECT_TRUE(DCMSetSOPCommon(object.get(), "1.2", "1.3", "", "", "1.4"));
  // "Müller" fits into Latin-1, so the dataset moves from UTF-8 to ISO_IR 100, while text() still
  // returns UTF-8.
  EXPECT_STREQ(text(object, 0x0008, 0x0005), "ISO_IR 100");
  EXPECT_STREQ(text(object, 0x0010, 0x0010), "Müller");
  EXPECT_STREQ(text(object, 0x0002, 0x0002), "1.2");
  // This character does not exist in Latin-1, so the dataset has to end up in UTF-8 instead.
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "王");
  EXPECT_TRUE(DCMSetSOPCommon(object.get(), "1.2", "1.3", "", "", "1.4"));
  EXPECT_STREQ(text(object, 0x0008, 0x0005), "ISO_IR 192");
}

// Entries are handed over as words, whatever their bits.
TEST_F(Modules, LookUpTablesHaveOneWordForEachEntry) {
  uint16_t entries, bits;
  int16_t first;
  const uint16_t* data;
  // The odd count tests the padding: 255 entries of 8 bits need 256 bytes, or 128 words, while at
  // 16 bits they need 255 words. The values 1 to 255 fit either width.
  std::vector<uint16_t> table(255);
  std::iota(table.begin(), table.end(), 1);
  for (uint32_t width : {8u, 16u}) {
    EXPECT_TRUE(DCMSetVOILUTSequence(object.get(), 255, -5, width, table.data()));
    ASSERT_TRUE(DCMGetVOILUTSequence(object.get(), &entries, &first, &bits, &data));
    EXPECT_EQ(first, -5);
    EXPECT_EQ(bits, width);
    EXPECT_EQ(std::vector<uint16_t>(data, data + entries), table);
    DcmItem* stored = DCMGetDICOMTagSQ(dataset, 0x0028, 0x3010, 0);
    EXPECT_EQ(DCMGetDICOMTagStr(stored, 0x0028, 0x3002), "255\\-5\\" + std::to_string(width));
    const char* words = nullptr;  // four digits and a backslash for each
    DCMReadTagStr(stored, 0x0028, 0x3006, &words);
    // The last word has no backslash after it, hence the 1: 128 words make 639 characters, and 640
    // / 5 is 128.
    EXPECT_EQ((std::strlen(words) + 1) / 5, width == 8 ? 128u : 255u);
  }
  // Some writers spend a word on each entry of 8 bits.
  DcmItem* item = DCMGetDICOMTagSQ(dataset, 0x0028, 0x3010, 0);
  // Only the descriptor changes. The data are still the 255 words of the 16-bit pass, so the
  // getter has to tell from their length that the entries are not packed in pairs.
  const uint16_t descriptor[] = {255, 0, 8};
  DCMSetDICOMTagUint16Array(item, 0x0028, 0x3002, descriptor, 3);
  ASSERT_TRUE(DCMGetVOILUTSequence(object.get(), &entries, &first, &bits, &data));
  EXPECT_EQ(data[254], 255);

  // As an unsigned word -1000 is 64536. Both types of descriptor carry the same bits, and first
  // has to come out as -1000 either way.
  const int16_t signed_descriptor[] = {255, -1000, 12};
  for (const bool is_signed : {false, true}) {  // any width, whatever the descriptor's type
    if (is_signed)
      item->putAndInsertSint16Array(DcmTag(DCM_LUTDescriptor, EVR_SS), signed_descriptor, 3);
    else
      DCMSetDICOMTagUint16Array(item, 0x0028, 0x3002,
                                reinterpret_cast<const uint16_t*>(signed_descriptor), 3);
    ASSERT_TRUE(DCMGetVOILUTSequence(object.get(), &entries, &first, &bits, &data));
    EXPECT_EQ(first, -1000);
    EXPECT_EQ(bits, 12);
    EXPECT_EQ(data[254], 255);
  }

  // Both claim more entries than the 255 words stored: 300 plainly, and 0 because DICOM uses it
  // for 65536.
  for (const auto& refused : {std::array<uint16_t, 3>{0, 0, 16}, {300, 0, 16}}) {
    DCMSetDICOMTagUint16Array(item, 0x0028, 0x3002, refused.data(), 3);
    EXPECT_FALSE(DCMGetVOILUTSequence(object.get(), &entries, &first, &bits, &data));
    // The pointer from the last good read must not survive a refusal.
    EXPECT_EQ(data, nullptr);
  }
  // The setter refuses a table without entries. The getter after it fails because this object
  // never got a modality table.
  EXPECT_FALSE(DCMSetPresentationLUTSequence(object.get(), 0, 0, 16, table.data()));
  EXPECT_FALSE(DCMGetModalityLUTSequence(object.get(), &entries, &first, &bits, &data));
}

TEST_F(Modules, ReportsHoldTheirText) {
  const char* t[11];
  EXPECT_TRUE(DCMSetBasicTextReport(object.get(), "Müller^Hans", "4711", "issuer", "study", "acc",
                                    "3", "20200101", "PARTIAL", "code", "Doc",
                                    "Kein Befund, größer als 王"));
  EXPECT_TRUE(DCMGetBasicTextReport(object.get(), &t[0], &t[1], &t[2], &t[3], &t[4], &t[5], &t[6],
                                    &t[7], &t[8], &t[9], &t[10]));
  EXPECT_STREQ(t[0], "Müller^Hans");
  EXPECT_STREQ(t[7], "PARTIAL");
  EXPECT_STREQ(t[8], "code");
  EXPECT_STREQ(t[10], "Kein Befund, größer als 王");
  // No argument names the instance, so the call makes its UID itself.
  EXPECT_TRUE(std::string(text(object, 0x0008, 0x0018)).starts_with("1.2.999.424242.1.4."));

  // The text takes 29 bytes in UTF-8, of which the last character needs three. With 28 bytes, one
  // of them for the closing zero, only the first of the three would fit, so the text ends after 26
  // bytes. The call still returns true.
  char all[100], some[28];
  EXPECT_TRUE(DCMGetSRText(object.get(), sizeof all, all));
  // Two line breaks follow the text in the output.
  EXPECT_STREQ(all, "Kein Befund, größer als 王\n\n");
  EXPECT_TRUE(DCMGetSRText(object.get(), sizeof some, some));
  EXPECT_STREQ(some, "Kein Befund, größer als ") << "no half character";

  // Once the new text has replaced the old one, nothing needs Unicode any more and the character
  // set goes back to Latin-1.
  EXPECT_TRUE(DCMSetSRText(object.get(), "plain"));
  EXPECT_STREQ(text(object, 0x0008, 0x0005), "ISO_IR 100");
}

}  // namespace
}  // namespace quennic
