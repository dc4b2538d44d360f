/*
 * Reads GUIDs from text, braced or bare and in either case, and expects one braced upper-case form
 * back, with no value for malformed text.
 */
#include "platform/guid.h"

#include <gtest/gtest.h>

namespace station {
namespace {

TEST(Guid, TextAndBytes) {
  const auto guid = Guid::FromText("{0a1b2c3d-4e5f-6071-8293-A4B5C6D7E8F9}");
  ASSERT_TRUE(guid);
  EXPECT_EQ(guid->Text(), "{0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9}");
  EXPECT_EQ(guid->bytes[0], 0x3D);  // the first groups are little-endian
  EXPECT_EQ(guid->bytes[8], 0x82);
  EXPECT_EQ(Guid::FromText("0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F9"), guid);
  // The last three lack a digit, end in a letter beyond F, and have a digit in place of a hyphen.
  for (const char* text :
       {"", "{}", "0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8F", "0A1B2C3D-4E5F-6071-8293-A4B5C6D7E8FG",
        "0A1B2C3D04E5F-6071-8293-A4B5C6D7E8F9"}) {
    EXPECT_FALSE(Guid::FromText(text)) << text;
  }
  EXPECT_NE(Guid::New(), Guid::New());
}

}  // namespace
}  // namespace station
