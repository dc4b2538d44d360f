#include <gtest/gtest.h>

#include <string>

#include "quennic.hpp"

namespace quennic {
namespace {

class Tags : public testing::Test {
 protected:
  const char* get(uint16_t group, uint16_t element) {
    return DCMGetDICOMTagStr(dataset, group, element);
  }

  ObjectOwner object{DCMNewDDO()};
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
};

TEST_F(Tags, GetAndReadTellAbsentFromEmptyAndZero) {
  const char* text = "";
  uint16_t number = 7;
  EXPECT_STREQ(get(0x0010, 0x0010), "");
  EXPECT_FALSE(DCMReadTagStr(dataset, 0x0010, 0x0010, &text));
  EXPECT_EQ(text, nullptr);
  EXPECT_FALSE(DCMTagItemPresent(dataset, 0x0010, 0x0010));
  EXPECT_EQ(DCMGetDICOMTagUint16(dataset, 0x0028, 0x0010), 0);
  EXPECT_FALSE(DCMReadTagUint16(dataset, 0x0028, 0x0010, &number));
  EXPECT_EQ(number, 0);

  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "Doe^Jane");
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0010, "");
  DCMSetDICOMTagUint16(dataset, 0x0028, 0x0010, 0);
  EXPECT_TRUE(DCMTagItemPresent(dataset, 0x0010, 0x0010));
  EXPECT_TRUE(DCMReadTagStr(dataset, 0x0010, 0x0010, &text));
  EXPECT_STREQ(text, "");
  EXPECT_TRUE(DCMReadTagUint16(dataset, 0x0028, 0x0010, &number));
}

TEST_F(Tags, ValuesAreReadAsTheRepresentationAllows) {
  DCMSetDICOMTagStr(dataset, 0x0020, 0x0011, "12");  // IS
  int32_t number = 0;
  uint16_t small = 0;
  EXPECT_TRUE(DCMReadTagSint32(dataset, 0x0020, 0x0011, &number));
  EXPECT_EQ(number, 12);
  EXPECT_FALSE(DCMReadTagUint16(dataset, 0x0020, 0x0011, &small));

  DCMSetDICOMTagStr(dataset, 0x0018, 0x0050, "2.5");  // DS
  EXPECT_EQ(DCMGetDICOMTagFloat64(dataset, 0x0018, 0x0050), 2.5);
  DCMSetDICOMTagStr(dataset, 0x0010, 0x1020, "1,82");
  double meters = 0;
  EXPECT_EQ(DCMGetDICOMTagFloat64(dataset, 0x0010, 0x1020), 1.82);
  EXPECT_TRUE(DCMReadTagFloat64(dataset, 0x0010, 0x1020, &meters));
  EXPECT_EQ(meters, 1.82);
  for (const double slope : {3.4567e-5, 1 / 8192.0, 40.0, -1e22}) {
    DCMSetDICOMTagFloat64(dataset, 0x0028, 0x1053, slope);
    EXPECT_EQ(DCMGetDICOMTagFloat64(dataset, 0x0028, 0x1053), slope);
  }

  DCMSetDICOMTagStr(dataset, 0x0028, 0x1053, "nan");
  EXPECT_EQ(DCMGetDICOMTagFloat64(dataset, 0x0028, 0x1053), 0);
  EXPECT_FALSE(DCMReadTagFloat64(dataset, 0x0028, 0x1053, &meters));

  const uint16_t words[] = {512, 256};
  DCMSetDICOMTagUint16Array(dataset, 0x0028, 0x3002, words, 2);
  EXPECT_STREQ(get(0x0028, 0x3002), "512\\256");

  const uint8_t bytes[] = {0x1f, 0x00};
  const char* text = nullptr;
  DCMAddUint8Pixel(bytes, 2, 0x0042, 0x0011, dataset);  // OB
  EXPECT_TRUE(DCMReadTagStr(dataset, 0x0042, 0x0011, &text));
  EXPECT_STREQ(text, "1f\\00");
}

TEST_F(Tags, UnknownTagsGetTheRepresentationOfTheSetter) {
  DCMSetDICOMTagStr(dataset, 0x4545, 0x1001, "text");
  DCMSetDICOMTagSint32(dataset, 0x4545, 0x1002, -5);
  DCMSetDICOMTagFloat64(dataset, 0x4545, 0x1003, 0.5);
  int32_t number = 0;
  EXPECT_STREQ(get(0x4545, 0x1001), "text");
  EXPECT_TRUE(DCMReadTagSint32(dataset, 0x4545, 0x1002, &number));
  EXPECT_EQ(number, -5);
  EXPECT_EQ(DCMGetDICOMTagFloat64(dataset, 0x4545, 0x1003), 0.5);
  DCMSetDICOMTagSint16(dataset, 0x0028, 0x0120, -2000);  // signed or unsigned, as pixels are
  EXPECT_EQ(DCMGetDICOMTagSint16(dataset, 0x0028, 0x0120), -2000);
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0120, "-1000");
  EXPECT_STREQ(get(0x0028, 0x0120), "-1000");
  // A value that the element cannot hold leaves it empty.
  EXPECT_TRUE(DCMSetDICOMTagSint32(dataset, 0x0028, 0x0010, -5));
  EXPECT_TRUE(DCMTagItemPresent(dataset, 0x0028, 0x0010));
  EXPECT_STREQ(get(0x0028, 0x0010), "");
  EXPECT_FALSE(DCMSetDICOMTagStr(dataset, 0x0002, 0x0010, "1.2.840.10008.1.2"));
  EXPECT_FALSE(DCMTagItemPresent(dataset, 0x0002, 0x0010));
}

TEST_F(Tags, LongTextsAreCutOnlyWhenTheHostWantsIt) {
  const std::string text(70, 'x');
  DCMSetDICOMTagStr(dataset, 0x0008, 0x1030, text.c_str());
  EXPECT_EQ(get(0x0008, 0x1030), text);
  DCMInitialize(nullptr, "error", true, false);
  DCMSetDICOMTagStr(dataset, 0x0008, 0x1030, text.c_str());
  EXPECT_EQ(get(0x0008, 0x1030), text.substr(0, 64));
  std::string name;  // characters count, not bytes, and each value by itself
  for (int i = 0; i < 20; ++i) name += "ä";
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0050, ("a\\" + name).c_str());  // SH, 16 characters
  EXPECT_EQ(get(0x0008, 0x0050), "a\\" + name.substr(0, 32));
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0020, "1999.01.01 or so");
  EXPECT_STREQ(get(0x0008, 0x0020), "1999.01.01 or so");
  DCMInitialize(nullptr, "error", false, false);
}

TEST_F(Tags, SequencesGrowAtTheirEndOrKeepOneItem) {
  DcmItem* first = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1140, false);
  DcmItem* second = DCMNewDICOMTagSQ(dataset, 0x0008, 0x1140, false);
  EXPECT_EQ(DCMGetDICOMTagSQ(dataset, 0x0008, 0x1140, 0), first);
  EXPECT_EQ(DCMGetDICOMTagSQ(dataset, 0x0008, 0x1140, 1), second);
  EXPECT_EQ(DCMGetDICOMTagSQ(dataset, 0x0008, 0x1140, 2), nullptr);
  EXPECT_EQ(DCMNewDICOMTagSQ(dataset, 0x0008, 0x1140, true), first);

  DCMSetDICOMTagStr(second, 0x0008, 0x1155, "1.2.3");
  EXPECT_STREQ(get(0x0008, 0x1155), "");
  EXPECT_STREQ(DCMGetDICOMTagStrNested(dataset, 0x0008, 0x1155), "1.2.3");
  uint32_t length = 1;
  EXPECT_EQ(DCMGetUint8Pixel(0x0008, 0x1155, &length, dataset), nullptr);

  EXPECT_TRUE(DCMClearDICOMTagSQ(dataset, 0x0008, 0x1140));
  EXPECT_EQ(DCMGetDICOMTagSQ(dataset, 0x0008, 0x1140, 0), nullptr);
  EXPECT_TRUE(DCMNewDICOMTagSQ(dataset, 0x0008, 0x1140, true));
  EXPECT_TRUE(DCMRemoveDICOMTag(dataset, 0x0008, 0x9999));
}

// The dataset keeps an index of its elements; every way of changing it must show.
TEST_F(Tags, AreFoundAfterEveryKindOfChange) {
  for (uint16_t element : {0x0020, 0x0010, 0x0040, 0x0030})
    DCMSetDICOMTagStr(dataset, 0x0010, element, std::to_string(element).c_str());
  EXPECT_STREQ(get(0x0010, 0x0030), "48");
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0030, "other");
  EXPECT_STREQ(get(0x0010, 0x0030), "other");
  DCMRemoveDICOMTag(dataset, 0x0010, 0x0030);
  EXPECT_STREQ(get(0x0010, 0x0030), "");
  EXPECT_STREQ(get(0x0010, 0x0040), "64");
  char buffer[4096];  // writing adds and changes group lengths behind the dataset's back
  EXPECT_GT(DCMPutBuffer(object.get(), buffer, sizeof buffer), 0u);
  EXPECT_STREQ(get(0x0010, 0x0020), "32");
  const ObjectOwner copy(DCMCopyFileFormat(object.get()));
  object.reset();
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMDataset(copy.get()), 0x0010, 0x0020), "32");
}

TEST(NullHandles, GiveTheEmptyResult) {
  uint32_t length = 1;
  EXPECT_EQ(DCMGetDICOMDataset(nullptr), nullptr);
  EXPECT_EQ(DCMGetMetaInfo(nullptr), nullptr);
  EXPECT_STREQ(DCMGetDICOMTagStr(nullptr, 0x0010, 0x0010), "");
  EXPECT_FALSE(DCMSetDICOMTagStr(nullptr, 0x0010, 0x0010, "x"));
  EXPECT_FALSE(DCMSetDicomHeaderTagStr(nullptr, 0x0002, 0x0010, "x"));
  EXPECT_FALSE(DCMTagItemPresent(nullptr, 0x0010, 0x0010));
  EXPECT_EQ(DCMNewDICOMTagSQ(nullptr, 0x0008, 0x1140, true), nullptr);
  EXPECT_EQ(DCMGetUint8Pixel(0x7FE0, 0x0010, &length, nullptr), nullptr);
  EXPECT_EQ(length, 0u);
  _DcmFileFormatHnd* none = nullptr;
  EXPECT_FALSE(DCMDeleteDDO(&none));
  EXPECT_FALSE(DCMSaveDDO(nullptr, "x"));
  EXPECT_EQ(DCMPutBufferPrepare(nullptr), 0u);
}

TEST(SopClasses, AreComparedWhole) {
  EXPECT_TRUE(DCMIsImageUID("1.2.840.10008.5.1.4.1.1.2"));
  EXPECT_TRUE(DCMIsImageUID("1.2.840.10008.5.1.1.30"));
  EXPECT_FALSE(DCMIsImageUID("1.2.840.10008.5.1.4.1.1.2 "));
  EXPECT_FALSE(DCMIsImageUID("1.2.840.10008.5.1.4.1.1.88.11"));
  EXPECT_FALSE(DCMIsImageUID(nullptr));
  EXPECT_TRUE(DCMIsSRSOPClass("1.2.840.10008.5.1.4.1.1.88.50"));
  EXPECT_FALSE(DCMIsSRSOPClass("1.2.840.10008.5.1.4.1.1.88.59"));
  EXPECT_TRUE(DCMIsDetachedSOPClass("1.2.840.10008.3.1.2.3.1"));
}

TEST_F(Tags, ACineImageHasFramesInTime) {
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, "10");
  EXPECT_FALSE(DCMIsCineImage(object.get()));
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0009, "(0018,1063)");
  EXPECT_TRUE(DCMIsCineImage(object.get()));
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0009, "(0018,2001)");
  EXPECT_FALSE(DCMIsCineImage(object.get()));
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0009, "(0018,1065)");
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, "1");
  EXPECT_FALSE(DCMIsCineImage(object.get()));
}

}  // namespace
}  // namespace quennic
