#include "dicom/image/picture.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "dicom/factory.h"
#include "dicom/image/image.h"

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
  std::vector<std::byte> file(54);
  const auto put = [&](std::size_t offset, std::int32_t value) {
    std::memcpy(&file[offset], &value, sizeof value);
  };
  file[0] = std::byte('B');
  file[1] = std::byte('M');
  put(10, 54 + palette_bytes);
  put(14, 40);
  put(18, width);
  put(22, height);
  put(28, bits);
  put(30, compression);
  const auto tail = Bytes(rest);
  file.insert(file.end(), tail.begin(), tail.end());
  return file;
}

void ExpectPixels(const NativePicture& picture, std::initializer_list<int> expected) {
  EXPECT_EQ(std::vector(picture.Pixels.begin(), picture.Pixels.end()), Bytes(expected));
}

TEST(Picture, ReadsBitmapsOfEveryKind) {
  // Two columns and rows; the last row comes first, and rows fill four bytes.
  const NativePicture color =
      ImportWin3DIB(Bitmap(2, 2, 24, 0, {1, 2, 3, 4, 5, 6, 0, 0, 7, 8, 9, 10, 11, 12, 0, 0}));
  EXPECT_EQ(color.PhotometricInterpretation, "RGB");
  ExpectPixels(color, {7, 8, 9, 10, 11, 12, 1, 2, 3, 4, 5, 6});
  ExpectPixels(ImportWin3DIB(Bitmap(1, -2, 32, 0, {1, 2, 3, 0, 4, 5, 6, 0})), {1, 2, 3, 4, 5, 6});
  // Red becomes a dark gray.
  ExpectPixels(ImportWin3DIB(Bitmap(2, 1, 8, 8, {0, 0, 255, 0, 255, 255, 255, 0, 1, 0, 0, 0})),
               {255, 76});
  // White is 0 in this palette, and stays white.
  ExpectPixels(ImportWin3DIB(Bitmap(8, 1, 1, 8, {255, 255, 255, 0, 0, 0, 0, 0, 0x7F, 0, 0, 0})),
               {0x01});
}

TEST(Picture, RefusesBitmapsThatLie) {
  EXPECT_THROW(ImportWin3DIB(Bytes({'B', 'M'})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(2, 2, 24, 0, {1, 2, 3})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(60000, 60000, 32, 0, {})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(-2, 2, 24, 0, {})), std::runtime_error);
  EXPECT_THROW(ImportWin3DIB(Bitmap(4, 1, 8, 0, {1, 2, 3, 4}, /*compression=*/1)),
               std::runtime_error);
}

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
  CropImage(picture, {-5, -5, 1000, 10});
  EXPECT_EQ(picture.Rows, 10);
}

TEST(Picture, IsTheSameAfterItWasStored) {
  for (const int bits : {1, 8, 16}) {
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.7"));
    NativePicture picture = Scan(32, 4);
    picture.BitsAllocated = picture.BitsStored = bits;
    picture.HighBit = bits - 1;
    picture.Columns = bits == 16 ? 16 : 32;
    picture.Pixels.resize(picture.RowBytes() * picture.Rows);
    image->WriteFrame(0, picture, {});
    EXPECT_EQ(image->ReadPicture(0).Pixels, picture.Pixels) << bits;
    EXPECT_EQ(image->ImageAttribute.WindowWidth(0).front() > 200, bits > 1) << bits;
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
  for (const auto& c : cases) {
    auto image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.7"));
    for (int frame = 0; frame < c.frames; ++frame)
      image->WriteFrame(frame, Scan(32, 4), {c.stored});
    ASSERT_EQ(image->TransferSyntaxUID(), c.stored);
    ASSERT_EQ(image->ImageAttribute.NumberOfFrames(), c.frames);
    image->Compress({c.asked});
    EXPECT_EQ(image->TransferSyntaxUID(), c.expected) << c.stored << ' ' << c.asked;
  }
}

}  // namespace
}  // namespace station
