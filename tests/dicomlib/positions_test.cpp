#include <gtest/gtest.h>

#include "tests/dicomlib/images.h"
#include "tests/support/temp_folder.h"

namespace quennic {
namespace {

class Positions : public testing::Test {
 protected:
  void save(const ObjectOwner& object) {
    ASSERT_TRUE(DCMSaveDDO(object.get(), path.c_str()));
    file = station::ReadWholeFile(path);
  }

  // The bytes that the file holds where the function points; nothing when it refuses.
  std::vector<Bytes> ranges() {
    uint32_t count = 0;
    EXPECT_FALSE(DCMGetLengthAndOffsetPixelsData(path.c_str(), 0, nullptr, nullptr, &count));
    std::vector<uint64_t> lengths(count + 1, 99), positions(count + 1, 99);
    uint64_t* length = lengths.data();
    uint64_t* position = positions.data();
    if (count > 1) {
      EXPECT_FALSE(DCMGetLengthAndOffsetPixelsData(path.c_str(), 1, &length, &position, &count));
      EXPECT_EQ(lengths[0], 99u);
    }
    std::vector<Bytes> result;
    if (!DCMGetLengthAndOffsetPixelsData(path.c_str(), count, &length, &position, &count))
      return result;
    EXPECT_EQ(lengths[count], 99u);
    for (uint32_t i = 0; i < count; ++i) {
      const std::string bytes = file.substr(positions[i], lengths[i]);
      result.emplace_back(bytes.begin(), bytes.end());
    }
    return result;
  }

  const station::TempFolder folder;
  const std::string path = folder / "x.dcm";
  std::string file;
};

TEST_F(Positions, LeadToNativeFrames) {
  const Image image{.frames = 3};
  const Bytes pixels = image.counting();
  save(image.holding(pixels));
  const std::size_t size = image.frame_bytes();
  EXPECT_EQ(ranges(), (std::vector{slice(pixels, 0, size), slice(pixels, size, size),
                                   slice(pixels, 2 * size, size)}));
}

TEST_F(Positions, LeadToFramesWhosePixelsShareTheirColor) {
  const Image image{"YBR_FULL_422", 3, 2, 4, 8, 8, 2};
  Bytes pixels(2 * 16);  // two bytes a pixel
  std::iota(pixels.begin(), pixels.end(), 0);
  save(image.holding(pixels));
  EXPECT_EQ(ranges(), (std::vector{slice(pixels, 0, 16), slice(pixels, 16, 16)}));
}

TEST_F(Positions, LeadToEncapsulatedFrames) {
  const Image image{.frames = 2};
  const ObjectOwner object = image.holding(image.counting());
  DcmPixelSequence* sequence = DCMPrepareMultiFrame(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  DCMAddFrame(sequence, "first!", 6);
  DCMAddFrame(sequence, "second", 6);
  DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  save(object);
  EXPECT_EQ(ranges(),
            (std::vector<Bytes>{{'f', 'i', 'r', 's', 't', '!'}, {'s', 'e', 'c', 'o', 'n', 'd'}}));

  ASSERT_TRUE(DCMCompressDDO(image.holding(image.counting()).get(), QUENNIC_SYNTAX_RLE, 100, 0,
                             false, false));
  const ObjectOwner rle = image.holding(image.counting());
  ASSERT_TRUE(DCMCompressDDO(rle.get(), QUENNIC_SYNTAX_RLE, 100, 0, false, false));
  save(rle);
  EXPECT_EQ(ranges(), std::vector<Bytes>());
}

TEST_F(Positions, LeadToADocument) {
  const ObjectOwner object(DCMNewDDO());
  DcmItem* dataset = DCMGetDICOMDataset(object.get());
  DCMSetDICOMTagStr(dataset, 0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.104.1");
  DCMAddUint8Pixel(reinterpret_cast<const uint8_t*>("%PDF"), 4, 0x0042, 0x0011, dataset);
  save(object);
  EXPECT_EQ(ranges(), (std::vector<Bytes>{{'%', 'P', 'D', 'F'}}));
  DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_DEFLATED);
  save(object);
  EXPECT_EQ(ranges(), std::vector<Bytes>());
}

TEST_F(Positions, ShowWhereAFileCanBeCut) {
  const Image image{.frames = 10};
  const ObjectOwner object = image.holding(image.counting());
  DcmPixelSequence* sequence = DCMPrepareMultiFrame(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  for (char frame = '0'; frame <= '9'; ++frame) {
    DCMAddFrame(sequence, std::string(100, frame).data(), 100);
    DCMNewDICOMTagSQ(DCMGetDICOMDataset(object.get()), 0x5200, 0x9230, false);
  }
  DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_JPEG_BASELINE);
  save(object);

  const std::string shorter = folder / "shorter.dcm";
  const auto within_fourth = static_cast<uint32_t>(file.find("3333") + 50);
  EXPECT_TRUE(DCMTruncateEncapsulatedPixelData(path.c_str(), within_fourth, shorter.c_str()));
  const ObjectOwner cut(DCMReadDDO(shorter.c_str(), -1));
  EXPECT_STREQ(text(cut, 0x0028, 0x0008), "3");
  EXPECT_TRUE(DCMGetDICOMTagSQ(DCMGetDICOMDataset(cut.get()), 0x5200, 0x9230, 2));
  EXPECT_FALSE(DCMGetDICOMTagSQ(DCMGetDICOMDataset(cut.get()), 0x5200, 0x9230, 3));
  const std::string kept = station::ReadWholeFile(shorter);
  EXPECT_NE(kept.find("2222"), std::string::npos);
  EXPECT_EQ(kept.find("3333"), std::string::npos);
  EXPECT_STRNE(text(cut, 0x0008, 0x0012), "");

  std::filesystem::remove(shorter);
  EXPECT_FALSE(DCMTruncateEncapsulatedPixelData(path.c_str(), 500, shorter.c_str()));
  EXPECT_FALSE(DCMTruncateEncapsulatedPixelData(path.c_str(), 1000000, shorter.c_str()));
  EXPECT_FALSE(std::filesystem::exists(shorter));
}

}  // namespace
}  // namespace quennic
