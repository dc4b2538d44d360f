/*
 * Checks how pictures come in, are trimmed, and go into and out of DICOM images. Small helpers
 * build bitmaps and gray test pictures in memory, so expected pixels can be worked out by hand.
 * The tests import these, look for content and crop to it, or write them as frames and compare
 * what is read back. Later ones cover the choice of transfer syntax and the search for the exposed
 * area. One test changes the shared configuration and must put it back for those that run after
 * it.
 */
#include "dicom/image/picture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <stdexcept>
#include <tuple>

#include "dicom/factory.h"
#include "dicom/image/edge_detection.h"
#include "dicom/image/image.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "platform/picture.h"

namespace station {
namespace {

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(std::byte(value));
  return bytes;
}

// The headers of a bitmap whose palette and pixels follow.
std::vector<std::byte> Bitmap(int width, int height, int bits, int palette_bytes,
                              std::initializer_list<int> rest, int compression = 0) {
  // File header of 14 bytes plus info header of 40. What is not put below stays zero, such as the
  // file size and the number of palette colors.
  std::vector<std::byte> file(54);
  const auto put = [&](std::size_t offset, std::int32_t value) {
    // Copied bytewise because offsets such as 10 and 18 are not aligned for a 32-bit value. The
    // bytes land in host order, which matches the format on a little-endian machine.
    std::memcpy(&file[offset], &value, sizeof value);
  };
  file[0] = std::byte('B');
  file[1] = std::byte('M');
  put(10, 54 + palette_bytes);
  put(14, 40);
  put(18, width);
  put(22, height);
  // The bit count is a 16-bit field, so this also zeroes the first two bytes of the compression
  // field at 30. Compression therefore has to be put afterwards.
  put(28, bits);
  put(30, compression);
  const auto tail = Bytes(rest);
  file.insert(file.end(), tail.begin(), tail.end());
  return file;
}

// The copy gives both sides the same vector type for comparison. The parentheses matter: braces
// would make a vector holding the two iterators.
void ExpectPixels(const NativePicture& picture, std::initializer_list<int> expected) {
  EXPECT_EQ(std::vector(picture.Pixels.begin(), picture.Pixels.end()), Bytes(expected));
}

TEST(Picture, ReadsBitmapsOfEveryKind) {
  // Two columns and rows; the last row comes first, and rows fill four bytes.
  const NativePicture color =
      ImportWin3DIB(Bitmap(2, 2, 24, 0, {1, 2, 3, 4, 5, 6, 0, 0, 7, 8, 9, 10, 11, 12, 0, 0}));
  EXPECT_EQ(color.PhotometricInterpretation, "RGB");
  // The rows are turned over and lose their two fill bytes, but the bytes within a pixel keep the
  // bitmap's order, blue first, although the interpretation says RGB.
  ExpectPixels(color, {7, 8, 9, 10, 11, 12, 1, 2, 3, 4, 5, 6});
  // A negative height means the top row comes first, so nothing is turned over here. The fourth
  // byte of each pixel is dropped.
  ExpectPixels(ImportWin3DIB(Bitmap(1, -2, 32, 0, {1, 2, 3, 0, 4, 5, 6, 0})), {1, 2, 3, 4, 5, 6});
  // Red becomes a dark gray.
  ExpectPixels(ImportWin3DIB(Bitmap(2, 1, 8, 8, {0, 0, 255, 0, 255, 255, 255, 0, 1, 0, 0, 0})),
               {255, 76});
  std::vector<std::byte> grays = Bitmap(256, 1, 8, 1024, {});
  for (const int channels : {4, 1}) {  // the palette, then a pixel of each of its grays
    for (int i = 0; i < 256 * channels; ++i) grays.push_back(std::byte(i / channels));
  }
  const NativePicture all = ImportWin3DIB(grays);
  // Turning a palette color into gray must be exact when its channels are equal; a weighted sum
  // that rounds down could yield i - 1.
  for (int i = 0; i < 256; ++i) EXPECT_EQ(all.Pixels[i], std::byte(i));
  // White is 0 in this palette, and stays white.
  ExpectPixels(ImportWin3DIB(Bitmap(8, 1, 1, 8, {255, 255, 255, 0, 0, 0, 0, 0, 0x7F, 0, 0, 0})),
               {0x01});
}

// The headers promise something the data cannot keep, and the importer has to throw before it
// reads or allocates by them.
TEST(Picture, RefusesBitmapsThatLie) {
  EXPECT_THROW(ImportWin3DIB(Bytes({'B', 'M'})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(2, 2, 24, 0, {1, 2, 3})), std::runtime_error);
  // 60000 * 60000 * 4 is 14.4 billion bytes, more than 32 bits hold, so a size computed in 32 bits
  // would wrap to a smaller one.
  EXPECT_THROW(ImportWin3DIB(Bitmap(60000, 60000, 32, 0, {})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(-2, 2, 24, 0, {})), std::runtime_error);
  // Compression 1 is run-length encoding. The four bytes would just fill the row if they were
  // taken for plain pixels.
  EXPECT_THROW(ImportWin3DIB(Bitmap(4, 1, 8, 0, {1, 2, 3, 4}, /*compression=*/1)),
               std::runtime_error);
}

// The first column is the lowest bit of a byte and a set bit is light. 30 columns take four bytes
// a row, with six pixels in the last one, so 0x3F is six light pixels and two unused zero bits.
TEST(Picture, OfSingleBitsKeepsItsLastColumns) {
  NativePicture picture;
  picture.Columns = 30;
  picture.Rows = 20;
  picture.BitsAllocated = picture.BitsStored = 1;
  picture.HighBit = 0;
  picture.Pixels.assign(picture.RowBytes() * picture.Rows, std::byte(0xFF));
  for (int y = 0; y < picture.Rows; ++y) picture.Pixels[y * 4 + 3] = std::byte(0x3F);
  EXPECT_EQ(FindContent(picture).Width(), 0) << "what lies behind the last column is nothing";
  for (int y = 5; y < 15; ++y) {
    picture.Pixels[y * 4 + 1] = std::byte(0);
    // 0x1F clears bit 5, which is column 3 * 8 + 5 = 29. Together with the zeroed second byte,
    // columns 8 to 15, this gives 8 to 30, the right and bottom edges being exclusive.
    picture.Pixels[y * 4 + 3] = std::byte(0x1F);  // the last pixel is dark
  }
  EXPECT_EQ(FindContent(picture), (TRect{8, 5, 30, 15}));
}

// A light square with a dark one inside, leaving a border of the given width on each side. Depth
// and samples are left at the defaults of NativePicture, which the tests take as one byte per
// pixel.
NativePicture Scan(int size, int border) {
  NativePicture picture;
  picture.Columns = picture.Rows = size;
  picture.Pixels.assign(std::size_t(size) * size, std::byte(250));
  for (int y = border; y < size - border; ++y) {
    std::fill_n(picture.Pixels.begin() + y * size + border, size - 2 * border, std::byte(40));
  }
  return picture;
}

TEST(Picture, LosesItsLightBorder) {
  NativePicture picture = Scan(64, 20);
  const TRect content = FindContent(picture);
  EXPECT_EQ(content, (TRect{20, 20, 44, 44}));
  CropImage(picture, content);
  EXPECT_EQ(picture.Columns, 24);
  EXPECT_EQ(picture.Pixels, PixelBuffer(24 * 24, std::byte(40)));
  CropImage(picture, {0, 0, 7, 24});
  EXPECT_EQ(picture.Columns, 24) << "too narrow";
  // The rectangle is clipped to the picture first, so the crop becomes 24 by 10 instead of
  // failing.
  CropImage(picture, {-5, -5, 1000, 10});
  EXPECT_EQ(picture.Rows, 10);
}

TEST(Picture, OfSingleBitsKeepsContentInItsLastColumns) {
  NativePicture picture;
  picture.Columns = 20;
  picture.Rows = 16;
  picture.BitsAllocated = picture.BitsStored = 1;
  picture.HighBit = 0;
  picture.Pixels.assign(picture.RowBytes() * picture.Rows, std::byte(0xFF));
  // 0x0B clears bit 2, column 18, yet the expected span is 16 to 20: columns are found by whole
  // bytes, and the right edge is then cut to the picture's width.
  for (int y = 4; y < 12; ++y) picture.Pixels[y * 3 + 2] = std::byte(0x0B);  // the 19th is dark
  EXPECT_EQ(FindContent(picture), (TRect{16, 4, 20, 12}));
  std::ranges::fill(picture.Pixels, std::byte(0x0F));
  // Leaves 0x0F in the third byte of each row: four light pixels in columns 16 to 19, then four
  // zero bits that belong to no column.
  for (int y = 0; y < 16; ++y) picture.Pixels[y * 3] = picture.Pixels[y * 3 + 1] = std::byte(0xFF);
  EXPECT_EQ(FindContent(picture).Width(), 0) << "what lies behind the last column is no content";
}

TEST(Picture, IsTheSameAfterItWasStored) {
  for (const int bits : {1, 8, 16}) {
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.7"));
    NativePicture picture = Scan(32, 4);
    picture.BitsAllocated = picture.BitsStored = bits;
    picture.HighBit = bits - 1;
    // Halving the columns keeps 16-bit rows at 32 bytes, so the same buffer fits. For single bits
    // a row shrinks to 4 bytes and the resize below keeps the first 128.
    picture.Columns = bits == 16 ? 16 : 32;
    picture.Pixels.resize(picture.RowBytes() * picture.Rows);
    image->WriteFrame(0, picture, {});
    EXPECT_EQ(image->ReadPicture(0).Pixels, picture.Pixels) << bits;
    EXPECT_EQ(image->ImageAttribute.WindowWidth(0).front() > 200, bits > 1) << bits;
  }
}

// A wide black border with a gray one inside, 10 pixels wide each, around something.
NativePicture Projection(int bits, int padding, int darkest, int lightest) {
  constexpr int kSide = 60;
  NativePicture picture;
  picture.Columns = picture.Rows = kSide;
  picture.BitsAllocated = bits;
  picture.BitsStored = bits == 16 ? 12 : 8;
  picture.HighBit = picture.BitsStored - 1;
  for (int y = 0; y < kSide; ++y) {
    for (int x = 0; x < kSide; ++x) {
      // Distance to the nearest edge: 0 to 9 is padding, 10 to 19 the lightest value, and from 20
      // on a ramp. With darkest at 100 the ramp runs from 120 at x = 20 to 139 at x = 39.
      const int depth = std::min({x, y, kSide - 1 - x, kSide - 1 - y});
      const int value = depth < 10 ? padding : depth < 20 ? lightest : darkest + x;
      picture.Pixels.push_back(std::byte(value));
      // Samples of 16 bits are stored low byte first.
      if (bits == 16) picture.Pixels.push_back(std::byte(value >> 8));
    }
  }
  return picture;
}

// Front ends that name no transfer syntax leave it to the station, whatever that is set to.
TEST(Picture, IsStoredWhereTheStationsSyntaxCannotHoldIt) {
  auto& setting = Configuration().Dicom().DicomDefaultStoreTransferSyntaxUID;
  // A copy, since the setting is shared by the whole process. The checks in the loop are EXPECT,
  // which does not leave the test on failure, so the restore at the end is still reached.
  const std::string before = setting.GetValue();
  // JPEG baseline, then JPEG-LS. Neither holds single bits, and baseline does not hold the 12-bit
  // film either, so an exact match below shows another syntax was chosen.
  for (const char* syntax : {"1.2.840.10008.1.2.4.50", "1.2.840.10008.1.2.4.80"}) {
    setting.SetValue(syntax);
    const auto image = CreateNewImage({});
    NativePicture scan = Scan(32, 4);
    scan.BitsAllocated = scan.BitsStored = 1;
    scan.HighBit = 0;
    image->WriteFrame(0, scan, {});
    const NativePicture film = Projection(16, 0, 100, 800);
    // Frame 0 replaces the single-bit scan with a picture of another size and depth; frame 1 is
    // then added to it.
    for (const int frame : {0, 1}) image->WriteFrame(frame, film, {});
    for (const int frame : {0, 1}) {
      EXPECT_EQ(image->ReadPicture(frame).Pixels, film.Pixels) << syntax;
    }
  }
  setting.SetValue(before);
}

// Some writers leave what its samples had before they were compressed.
TEST(Picture, OfJpegIsReadWhateverWidthItClaims) {
  for (const int samples : {1, 3}) {
    NativePicture picture = Projection(8, 0, 100, 200);
    picture.SamplesPerPixel = samples;
    picture.PhotometricInterpretation = samples == 3 ? "RGB" : "MONOCHROME2";
    // 20 columns of three samples use the same 3600 bytes as 60 columns of one.
    picture.Columns /= samples;
    const auto image = CreateNewImage({});
    image->WriteFrame(0, picture, {"1.2.840.10008.1.2.4.50"});
    // JPEG is lossy, so the reference is what decodes with the correct header, not the picture
    // that was written.
    const auto honest = image->ReadPicture(0).Pixels;
    // Bits Allocated now claims 16 while the compressed samples still have 8.
    image->ImageAttribute.SetTagUint16({0x0028, 0x0100}, 16);

    const NativePicture read = image->ReadPicture(0);
    // The reader may return one or two bytes per sample. In either case the low byte, at i *
    // width, has to be the decoded value.
    const std::size_t width = read.BitsAllocated / 8;
    ASSERT_EQ(read.Pixels.size(), honest.size() * width);
    for (std::size_t i = 0; i < honest.size(); ++i) {
      ASSERT_EQ(read.Pixels[i * width], honest[i]) << samples;
    }
  }
}

TEST(Picture, BecomesAnImageWithItsColors) {
  const NativePicture picture = ImportPicture(Bitmap(2, 1, 24, 0, {10, 20, 30, 40, 50, 60, 0, 0}));
  const auto image = CreateNewImage({.PatientID = "A", .StudyInstanceUID = "1.2.3"});
  // This largest pixel value and the icon below describe earlier pixels. They are set before the
  // write so that WriteFrame has to remove them.
  image->ImageAttribute.SetTagUint16({0x0028, 0x0107}, 9);
  TDicomInfo(image->File(), image->DicomInfo().FirstItem({0x0088, 0x0200}))
      .SetTagUint16({0x0028, 0x0010}, 64);
  // Explicit little endian is uncompressed, so the stored bytes can be compared directly.
  image->WriteFrame(0, picture, {"1.2.840.10008.1.2.1"});
  for (const DcmTagKey tag : {DcmTagKey{0x0028, 0x0107}, DcmTagKey{0x0088, 0x0200}}) {
    EXPECT_FALSE(image->DicomInfo().TagExists(tag)) << "it was that of other pixels";
  }
  std::uint32_t length = 0;
  const std::uint8_t* stored =
      DCMGetUint8Pixel(0x7FE0, 0x0010, &length, image->DicomInfo().Dataset());
  EXPECT_EQ(std::vector(stored, stored + length),
            (std::vector<std::uint8_t>{30, 20, 10, 60, 50, 40}))
      << "red comes first in a file";
  // Reading swaps red and blue back, so the picture again has blue first.
  EXPECT_EQ(image->ReadPicture(0).Pixels, picture.Pixels);
  EXPECT_THROW(ImportPicture(Bytes({'%', 'P', 'D', 'F'})), EInvalidPicture);
}

TEST(EdgeROI, LiesAroundWhatIsNeitherPaddingNorDarkNorWhite) {
  // Edges here are inclusive: 20 to 39 is the ramp, 10 to 49 adds the gray border, and 0 to 59 is
  // the whole picture, expected when nothing qualifies.
  const TFloat64Rect all(0, 0, 59, 59), inner(20, 20, 39, 39), outer(10, 10, 49, 49);
  const struct {
    const char* name;
    int bits, padding, darkest, lightest;
    std::optional<int> padding_value, padding_limit;
    TFloat64Rect expected;
  } cases[] = {
      {"white film", 16, 0, 100, 3686, {}, {}, inner},
      {"just not white", 16, 0, 100, 3685, {}, {}, outer},
      {"bytes", 8, 0, 100, 230, {}, {}, inner},
      {"too dark", 16, 4, 100, 4, {}, {}, inner},
      {"as dark as may be", 16, 4, 100, 5, {}, {}, outer},
      {"padding", 16, 700, 100, 800, 700, {}, outer},
      {"range of padding", 16, 700, 100, 800, 700, 800, inner},
      {"range from its end", 16, 700, 100, 800, 800, 700, inner},
      {"nothing at all", 16, 0, 4000, 4000, {}, {}, all},
  };
  for (const auto& c : cases) {
    // A new image for each case keeps padding tags from carrying over to the next.
    const auto image = CreateNewImage({});
    image->WriteFrame(0, Projection(c.bits, c.padding, c.darkest, c.lightest), {});
    TZRImageAttribute& attribute = image->ImageAttribute;
    if (c.padding_value) attribute.SetTagUint16({0x0028, 0x0120}, *c.padding_value);
    if (c.padding_limit) attribute.SetTagUint16({0x0028, 0x0121}, *c.padding_limit);
    // Samples below 5 are too dark: a border of 4 is left out, one of 5 is kept. White begins at
    // nine tenths of the largest stored value: 4095 gives 3685.5, so 3685 is kept and 3686 is not;
    // 255 gives 229.5, so 230 is white.
    const TFloat64Rect found = FindEdgeROI(attribute, 5);
    EXPECT_EQ(std::tuple(found.Left, found.Top, found.Right, found.Bottom),
              std::tuple(c.expected.Left, c.expected.Top, c.expected.Right, c.expected.Bottom))
        << c.name;
  }
}

// What a transfer syntax becomes that nobody asked for.
TEST(Picture, IsNotCompressedAgainWithoutNeed) {
  constexpr const char* kExplicit = "1.2.840.10008.1.2.1";
  constexpr const char* kDeflated = "1.2.840.10008.1.2.1.99";
  constexpr const char* kJPEG = "1.2.840.10008.1.2.4.50";
  constexpr const char* kJPEG2000Lossless = "1.2.840.10008.1.2.4.90";
  const struct {
    const char *stored, *asked, *expected;
    int frames;
  } cases[] = {
      {kExplicit, "", kJPEG2000Lossless, 1},
      {kExplicit, "1.2.3", kJPEG2000Lossless, 1},
      {kJPEG, "", kJPEG, 1},
      {kDeflated, "", kDeflated, 1},
      {kDeflated, "", kJPEG2000Lossless, 2},
      {kJPEG2000Lossless, kExplicit, kExplicit, 1},
  };
  // A known syntax that is asked for is used, even if it undoes compression. An empty or unknown
  // one keeps JPEG and single-frame deflated data, while plain data and two deflated frames become
  // lossless JPEG 2000.
  for (const auto& c : cases) {
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.7"));
    for (int frame = 0; frame < c.frames; ++frame)
      image->WriteFrame(frame, Scan(32, 4), {c.stored});
    // Without this, a write that picked another syntax could let the check after Compress pass for
    // the wrong reason.
    ASSERT_EQ(image->TransferSyntaxUID(), c.stored);
    ASSERT_EQ(image->ImageAttribute.NumberOfFrames(), c.frames);
    image->Compress({c.asked});
    EXPECT_EQ(image->TransferSyntaxUID(), c.expected) << c.stored << ' ' << c.asked;
  }
}

}  // namespace
}  // namespace station
