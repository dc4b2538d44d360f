/*
 * Exports tiny images with DCMExportAVI and takes the resulting file apart again. The pixels are
 * filled so that a value tells its frame and sample, and the RIFF chunks are found by name, so the
 * tests can compare single bytes of frames, headers and index. The last test is about
 * kept_positions alone, which chooses positions out of a row.
 */
#include "dicomlib/codec/avi_export.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/codec/syntax_change.h"
#include "dicomlib/frames.h"
#include "dicomlib/item_access.h"
#include "quennic/codecs.h"

namespace quennic {
namespace {

namespace fs = std::filesystem;
using Bytes = std::vector<std::uint8_t>;

class AviTest : public testing::Test {
 protected:
  const fs::path path_ =
      fs::temp_directory_path() / ("avi_test_" + std::to_string(getpid()) + ".avi");
  void TearDown() override { fs::remove(path_); }

  Bytes file() const {
    std::ifstream stream(path_, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
  }

  // The bodies of all chunks with this name, in their order.
  static std::vector<Bytes> chunks(std::span<const std::uint8_t> bytes, const std::string& name) {
    std::vector<Bytes> found;
    // A chunk has a header of 8 bytes: 4 for its name, 4 for its length. The condition also keeps
    // the subtraction of 8 below from wrapping.
    while (bytes.size() >= 8) {
      const std::string here(bytes.begin(), bytes.begin() + 4);
      const std::size_t length = bytes[4] | bytes[5] << 8 | bytes[6] << 16 | bytes[7] << 24;
      if (length > bytes.size() - 8) {
        ADD_FAILURE() << here << " is longer than what holds it";
        break;
      }
      const auto body = bytes.subspan(8, length);
      if (here == name) found.emplace_back(body.begin(), body.end());
      // These two hold further chunks after a type of 4 bytes, which is skipped before the search
      // goes on inside.
      if (here == "RIFF" || here == "LIST") {
        const auto inner = chunks(body.subspan(4), name);
        found.insert(found.end(), inner.begin(), inner.end());
      }
      bytes = bytes.subspan(8 + length);
    }
    return found;
  }

  static std::uint32_t number(const Bytes& bytes, std::size_t at) {
    return bytes[at] | bytes[at + 1] << 8 | bytes[at + 2] << 16 | bytes[at + 3] << 24;
  }
};

// An image of two columns and two rows; each frame has its own number in all samples.
void fill(DataObject& object, const char* photometric, int bits_allocated, int frames) {
  FrameFormat format;
  format.photometric = photometric;
  format.columns = format.rows = 2;
  format.samples = format.is_monochrome() ? 1 : 3;
  format.bits_allocated = format.bits_stored = static_cast<std::uint16_t>(bits_allocated);
  format.high_bit = format.bits_stored - 1;
  NativePixels pixels(format.native_bytes() * frames);
  // In 8-bit RGB, frame 1 gets 10, 11 and 12 as red, green and blue of each pixel: 12 / 12 * 10
  // for the frame plus i % 3 for the sample.
  for (std::size_t i = 0; i < pixels.bytes().size(); i += bits_allocated / 8)
    pixels.bytes()[i] = static_cast<std::uint8_t>(i / format.native_bytes() * 10 + i % 3);
  std::move(pixels).put_into(object.dataset());
  PutFormat(object.dataset(), format);
  PutStringElement(DCM_NumberOfFrames, std::to_string(frames).c_str(), &object.dataset());
}

// The export runs from frame 0 up to but not including last_frame. The 40 is the time of a frame
// in milliseconds. Color does without a table; gray needs one.
bool export_avi(const fs::path& path, DataObject& object, int bits_allocated,
                const std::vector<std::uint16_t>& table, int last_frame, double ratio = 1) {
  return DCMExportAVI(path.c_str(), reinterpret_cast<_DcmFileFormatHnd*>(&object), nullptr, 0, 2, 2,
                      1, bits_allocated, bits_allocated, table.data(), last_frame, 40, ratio);
}

TEST_F(AviTest, ColorFramesLieBottomUpAndBlueFirst) {
  DataObject object;
  fill(object, "RGB", 8, 3);
  Encoding encoding;
  encoding.syntax = QUENNIC_SYNTAX_RLE;
  encoding.color_as_ybr = false;
  CompressImage(object, encoding, false);
  ASSERT_TRUE(export_avi(path_, object, 8, {}, 2));

  const Bytes movie = file();
  const auto frames = chunks(movie, "00db");
  ASSERT_EQ(frames.size(), 2u);
  // Two pixels take 6 bytes, and a row of a bitmap is filled up to a multiple of 4, hence the two
  // zeros after each row.
  EXPECT_EQ(frames[1], (Bytes{12, 11, 10, 12, 11, 10, 0, 0, 12, 11, 10, 12, 11, 10, 0, 0}));

  const Bytes stream = chunks(movie, "strh").at(0);
  // The number at 24 divided by that at 20 is the rate: 1000 / 40 gives 25 frames a second. The
  // main header says the same as 40,000 microseconds a frame.
  EXPECT_EQ(number(stream, 20), 40u);
  EXPECT_EQ(number(stream, 24), 1000u);
  EXPECT_EQ(number(stream, 32), 2u);
  EXPECT_EQ(number(chunks(movie, "avih").at(0), 0), 40'000u);
  const Bytes index = chunks(movie, "idx1").at(0);
  ASSERT_EQ(index.size(), 32u);
  const std::size_t movi = std::string(movie.begin(), movie.end()).find("movi");
  // An index entry has 16 bytes with the offset at 8, so the second one's is at 24. It counts from
  // the word movi; 8 more skip the chunk's header and lead to the first blue of frame 1, which is
  // 12.
  EXPECT_EQ(movie[movi + number(index, 24) + 8], 12) << "the second entry finds its frame";
}

TEST_F(AviTest, OfWideColorOnlyTheUpperBitsAreSeen) {
  DataObject object;
  fill(object, "RGB", 16, 1);
  Uint16* words = nullptr;
  object.dataset().find(DCM_PixelData)->getUint16Array(words);
  // The upper bytes are 10, 11 and 12. The 80 below them must be cut off and not rounded up.
  for (int i = 0; i < 12; ++i) words[i] = static_cast<Uint16>(0x0A80 + 0x0100 * (i % 3));
  ASSERT_TRUE(export_avi(path_, object, 16, {}, 1));
  EXPECT_EQ(chunks(file(), "00db").at(0),
            (Bytes{12, 11, 10, 12, 11, 10, 0, 0, 12, 11, 10, 12, 11, 10, 0, 0}));
}

TEST_F(AviTest, GrayGoesThroughTheTableByItsUnsignedValue) {
  DataObject object;
  fill(object, "MONOCHROME2", 16, 1);
  // With signed pixels FFFF means -1, but the table is read at 65535, so it has an entry for each
  // of the 65536 words.
  PutUint16Element(DCM_PixelRepresentation, &object.dataset(), 1);
  Uint16* words = nullptr;
  object.dataset().find(DCM_PixelData)->getUint16Array(words);
  words[0] = 0xFFFF;
  std::vector<std::uint16_t> table(65536);
  table[0xFFFF] = 0x1FF;
  ASSERT_TRUE(export_avi(path_, object, 16, table, 1));
  // The first pixel turns up in the second row, as the bottom row of the image comes first, and
  // its one value fills blue, green and red.
  EXPECT_EQ(chunks(file(), "00db").at(0),
            (Bytes{0, 0, 0, 0, 0, 0, 0, 0, 255, 255, 255, 0, 0, 0, 0, 0}));
}

TEST_F(AviTest, HoldsOnlyFramesThatAreThere) {
  DataObject object;
  fill(object, "RGB", 8, 2);
  // Pixels are there for two frames; the number declared here and the last frame asked for both go
  // beyond them.
  PutStringElement(DCM_NumberOfFrames, "5", &object.dataset());
  ASSERT_TRUE(export_avi(path_, object, 8, {}, 9));
  EXPECT_EQ(chunks(file(), "00db").size(), 2u);
  ASSERT_TRUE(export_avi(path_, object, 8, {}, 0));
  EXPECT_EQ(chunks(file(), "00db").size(), 0u);
}

TEST_F(AviTest, LeavesNoFileAfterAFailure) {
  DataObject object;
  fill(object, "MONOCHROME2", 8, 1);
  EXPECT_FALSE(DCMExportAVI(path_.c_str(), reinterpret_cast<_DcmFileFormatHnd*>(&object), nullptr,
                            0, 2, 2, 1, 8, 8, nullptr, 1, 40, 1));
  EXPECT_FALSE(fs::exists(path_));
  // The table is a proper one here, so that the failure comes from the folder that does not exist.
  EXPECT_FALSE(export_avi("/nowhere/movie.avi", object, 8, std::vector<std::uint16_t>(256), 1));
}

TEST(KeptPositions, EdgesGoFirstThenTheRestEvenly) {
  using Positions = std::vector<std::size_t>;
  EXPECT_EQ(kept_positions(4, 4), (Positions{0, 1, 2, 3}));
  EXPECT_EQ(kept_positions(10, 5), (Positions{2, 3, 4, 5, 6}));
  // After 15 have gone at each edge, 70 are left, from 15 to 84. The step is 70 / 30, about 2.33,
  // and each position is rounded down: 15, 17, 19, 22, 24, up to 82 for the last.
  const Positions third = kept_positions(100, 30);  // 15 at each edge, then most of the others
  ASSERT_EQ(third.size(), 30u);
  EXPECT_EQ(Positions(third.begin(), third.begin() + 5), (Positions{15, 17, 19, 22, 24}));
  EXPECT_EQ(third.back(), 82u);
}

}  // namespace
}  // namespace quennic
