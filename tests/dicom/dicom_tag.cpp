/*
 * Checks that eight hexadecimal digits in either case, with or without a comma after the fourth,
 * give a tag and that malformed texts throw.
 */
#include "dicom/dicom_tag.h"

#include <gtest/gtest.h>

#include "foundation/convert_error.h"

namespace station {
namespace {

TEST(DicomTag, ReadsTexts) {
  EXPECT_EQ(StrToTag("7FE00010"), (DcmTagKey{0x7FE0, 0x0010}));
  EXPECT_EQ(StrToTag("7fe0,0010"), (DcmTagKey{0x7FE0, 0x0010}));
  EXPECT_NE(StrToTag("00100010"), StrToTag("00100020"));
  for (const char* text : {"", "0010", "0010-0010", "001000100", "0010001x", "0010,00101"}) {
    EXPECT_THROW(StrToTag(text), EConvertError) << text;
  }
}

}  // namespace
}  // namespace station
