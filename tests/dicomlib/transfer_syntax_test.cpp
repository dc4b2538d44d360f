/*
 * Checks what becomes of an image's Transfer Syntax and frames when it is read, copied, merged,
 * compressed and saved. Files in foreign syntaxes are made by saving an image the library can
 * write and patching the UID in its bytes. They are then read back, and the syntax number and the
 * bytes saved again are compared. The last test plants offset tables in compressed objects and
 * looks whether they are gone once the frames change.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "tests/dicomlib/images.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

using station::ReadWholeFile;
using station::TempFolder;
using station::WriteWholeFile;

constexpr std::string_view kBaseline = "1.2.840.10008.1.2.4.50";

// An image of three frames in baseline JPEG.
std::string encapsulated_file(const std::filesystem::path& path) {
  const Image image{.bits_allocated = 8, .bits_stored = 8, .frames = 3};
  const ObjectOwner object = image.holding(image.counting());
  DcmPixelSequence* sequence = DCMPrepareMultiFrame(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  // Plain text will do, as the frames are never decoded, and it is easy to find in the file. The
  // lengths are 12, 6 and 10, since DICOM wants fragments of even length; hence the blank after
  // the third.
  for (const char* frame : {"first frame!", "second", "the third "})
    DCMAddFrame(sequence, frame, static_cast<uint32_t>(std::strlen(frame)));
  DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  EXPECT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
  return ReadWholeFile(path);
}

// The same file with another Transfer Syntax UID.
std::string renamed(std::string file, std::string uid) {
  if (uid.size() % 2) uid += '\0';
  // The value of the group length starts at byte 140: after the preamble of 128, "DICM", and 8
  // bytes of tag, VR and length.
  const std::size_t at = file.find(kBaseline), group_length = 128 + 4 + 8;
  file.replace(at, kBaseline.size(), uid);
  // In explicit VR the two bytes before a UID are its length, low byte first. A UID has at most 64
  // characters, so the low byte is enough.
  file[at - 2] = static_cast<char>(uid.size());
  file[group_length] = static_cast<char>(file[group_length] + uid.size() - kBaseline.size());
  return file;
}

TEST(TransferSyntaxes, ThatDcmtkLacksAreKeptWithTheirFrames) {
  const TempFolder folder;
  const std::filesystem::path path = folder / "x.dcm";
  const std::string file = encapsulated_file(path);
  // Reaches to the end of the file, so the comparison below also covers the item headers between
  // the frames.
  const std::string frames = file.substr(file.find("first frame!"));
  const std::pair<const char*, int32_t> cases[] = {
      {"1.2.840.10008.1.2.4.102.1", QUENNIC_SYNTAX_MPEG4_LEVEL_4_1_FRAGMENTS},
      {"1.2.840.10008.1.2.4.108", QUENNIC_SYNTAX_HEVC_MAIN_10},
      {"1.2.840.10008.1.2.4.203", QUENNIC_SYNTAX_HTJ2K},
      {"1.2.840.10008.1.2.8.1", QUENNIC_SYNTAX_DEFLATED_FRAMES},
      {"1.2.3.4", QUENNIC_SYNTAX_OTHER}};
  for (const auto& [uid, number] : cases) {
    SCOPED_TRACE(uid);
    WriteWholeFile(path, renamed(file, uid));
    const ObjectOwner read(DCMReadDDO(path.c_str(), -1));
    ASSERT_TRUE(read);
    EXPECT_EQ(DCMGetDICOMXferEnum(read.get()), number);
    EXPECT_FALSE(DCMCompressDDO(read.get(), QUENNIC_SYNTAX_EXPLICIT, 90, 1, true, false))
        << "frames that nobody can decode";

    // As the station does when it stores a copy.
    const ObjectOwner copy(DCMCopyFileFormat(read.get()));
    EXPECT_TRUE(DCMSetDICOMXferEnum(copy.get(), number));
    const ObjectOwner merged(DCMNewDDO());
    // The syntax of merged is not set here, so the merge itself has to bring it along.
    EXPECT_TRUE(DCMMergeDatasetToDataset(read.get(), merged.get()));
    for (const ObjectOwner* object : {&read, &copy, &merged}) {
      // A new name alters what lies before the pixel data, and the file still has to end with the
      // same bytes.
      DCMSetDICOMTagStr(DCMGetDICOMDataset(object->get()), 0x0010, 0x0010, "Roe^Richard");
      ASSERT_TRUE(DCMSaveDDO(object->get(), path.c_str()));
      EXPECT_TRUE(ReadWholeFile(path).ends_with(frames));
      EXPECT_STREQ(text(ObjectOwner(DCMReadDDO(path.c_str(), -1)), 0x0002, 0x0010), uid);
    }
  }
}

TEST(TransferSyntaxes, OfOtherNativePixelsBecomeExplicit) {
  const TempFolder folder;
  const std::filesystem::path path = folder / "x.dcm";
  const Image image;
  ASSERT_TRUE(DCMSaveDDO(image.holding(image.counting()).get(), path.c_str()));
  std::string file = ReadWholeFile(path);
  // Both UIDs have 19 characters, so no length field needs a change.
  file.replace(file.find("1.2.840.10008.1.2.1"), 19, "1.2.3.4.5.6.7.8.9.1");
  WriteWholeFile(path, file);
  const ObjectOwner read(DCMReadDDO(path.c_str(), -1));
  EXPECT_EQ(DCMGetDICOMXferEnum(read.get()), QUENNIC_SYNTAX_EXPLICIT);
  EXPECT_EQ(read_frame(read, 1, image.frame_bytes()), image.counting());
  EXPECT_TRUE(DCMSaveDDO(read.get(), path.c_str()));
}

TEST(TransferSyntaxes, ThatTheLibraryDoesntMakeLeaveAnObjectAsItIs) {
  const Image image;
  for (int32_t syntax : {QUENNIC_SYNTAX_JPIP, QUENNIC_SYNTAX_JPIP_DEFLATED,
                         QUENNIC_SYNTAX_BIG_ENDIAN_IMPLICIT, QUENNIC_SYNTAX_JPEG_XL}) {
    const ObjectOwner object = image.holding(image.counting());
    ASSERT_TRUE(DCMCompressDDO(object.get(), QUENNIC_SYNTAX_EXPLICIT, 90, 1, true, false));
    // The call reports success, yet the object stays in the explicit syntax it was brought to just
    // before.
    EXPECT_TRUE(DCMCompressDDO(object.get(), syntax, 90, 1, true, false));
    EXPECT_EQ(DCMGetDICOMXferEnum(object.get()), QUENNIC_SYNTAX_EXPLICIT) << syntax;
  }
}

// Stations that trust such a table would fetch wrong frames.
TEST(ExtendedOffsetTable, GoesWhenFramesChange) {
  const Image image{.rows = 8, .columns = 8, .bits_allocated = 8, .bits_stored = 8, .frames = 3};
  const TempFolder folder;
  const auto with_table = [&](int32_t syntax) {
    ObjectOwner object = image.holding(image.counting());
    EXPECT_TRUE(DCMCompressDDO(object.get(), syntax, 90, 1, true, false));
    // Three frames with 8 bytes each. The contents don't matter, as has_table only asks whether
    // the elements are present.
    const uint8_t offsets[24] = {};
    for (uint16_t element : {1, 2})
      DCMAddUint8Pixel(offsets, sizeof offsets, 0x7FE0, element, DCMGetDICOMDataset(object.get()));
    return object;
  };
  const auto has_table = [](const ObjectOwner& object) {
    return DCMTagItemPresent(DCMGetDICOMDataset(object.get()), 0x7FE0, 1) ||
           DCMTagItemPresent(DCMGetDICOMDataset(object.get()), 0x7FE0, 2);
  };

  // One syntax unpacks the RLE frames, the other packs them anew; either way old offsets no longer
  // fit.
  for (int32_t syntax : {QUENNIC_SYNTAX_EXPLICIT, QUENNIC_SYNTAX_JPEG_2000_LOSSLESS}) {
    const ObjectOwner object = with_table(QUENNIC_SYNTAX_RLE);
    EXPECT_TRUE(has_table(object));
    EXPECT_TRUE(DCMCompressDDO(object.get(), syntax, 90, 1, true, false));
    EXPECT_FALSE(has_table(object)) << syntax;
  }
  const ObjectOwner object = with_table(QUENNIC_SYNTAX_JPEG_LOSSLESS);
  ASSERT_TRUE(DCMSaveDDO(object.get(), (folder / "x.dcm").c_str()));
  const auto size = static_cast<uint32_t>(std::filesystem::file_size(folder / "x.dcm"));
  ASSERT_TRUE(DCMTruncateEncapsulatedPixelData((folder / "x.dcm").c_str(), size - 20,
                                               (folder / "cut.dcm").c_str()));
  EXPECT_FALSE(has_table(ObjectOwner(DCMReadDDO((folder / "cut.dcm").c_str(), -1))));
}

}  // namespace
}  // namespace quennic
