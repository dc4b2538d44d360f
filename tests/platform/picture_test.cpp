/*
 * Builds small pictures in memory with the format libraries, or byte by byte for BMP, and expects
 * the decoder to return the same colors, size and density. Every color picture starts from Colors,
 * whose four quarters differ, so a swapped channel, a flip or a turn shows up. The writers can
 * vary depth, interlacing, orientation, pages and sampling. Later tests cut or damage the same
 * files and allow no other outcome than a decoded picture or EInvalidPicture.
 */
#include "platform/picture.h"

#include <gif_lib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

namespace station {
namespace {

using Bytes = std::vector<std::byte>;

constexpr int kWidth = 40, kHeight = 24;

// Red, green and blue of a picture with a color of its own in every quarter.
std::vector<std::uint8_t> Colors() {
  std::vector<std::uint8_t> colors;
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      // Red tells left from right, 10 against 250, and green top from bottom, 30 against 200. The
      // edges lie at 16, a multiple of the 8 pixels of a JPEG block, so brightness blocks at full
      // resolution never straddle them.
      const bool right = x >= 16, below = y >= 16;
      colors.insert(colors.end(),
                    {std::uint8_t(right ? 250 : 10), std::uint8_t(below ? 200 : 30), 90});
    }
  }
  return colors;
}

void Append(Bytes& file, const void* data, std::size_t length) {
  const auto* bytes = static_cast<const std::byte*>(data);
  file.insert(file.end(), bytes, bytes + length);
}

Bytes WritePng(int depth = 8, int interlace = PNG_INTERLACE_NONE) {
  std::vector<std::uint8_t> colors;
  // With 16 bits each byte is written twice: 250 becomes 0xFAFA, which is 250 * 257 and comes back
  // as exactly 250 when reduced to 8 bits.
  for (const std::uint8_t color : Colors()) colors.insert(colors.end(), depth / 8, color);
  Bytes file;
  png_struct* png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_info* info = png_create_info_struct(png);
  // libpng passes its output to this callback piece by piece, and the pointer to file comes back
  // through png_get_io_ptr.
  png_set_write_fn(
      png, &file,
      [](png_structp p, png_bytep data, std::size_t length) {
        Append(*static_cast<Bytes*>(png_get_io_ptr(p)), data, length);
      },
      nullptr);
  png_set_IHDR(png, info, kWidth, kHeight, depth, PNG_COLOR_TYPE_RGB, interlace,
               PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
  // The density is per meter: 11811 * 0.0254 is 299.9994 and 5906 * 0.0254 is 150.01, hence the
  // small tolerance when the tests compare dpi.
  png_set_pHYs(png, info, 11811, 5906, PNG_RESOLUTION_METER);
  png_write_info(png, info);
  std::vector<png_bytep> rows;
  // The size divided by the height is the length of a row in bytes, 120 at 8 bits and 240 at 16.
  for (int y = 0; y < kHeight; ++y) rows.push_back(&colors[colors.size() / kHeight * y]);
  // Given all rows at once, libpng makes the passes of an interlaced picture itself.
  png_write_image(png, rows.data());
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);
  return file;
}

// There are `columns` and `rows` of brightness for one of color.
Bytes WriteJpeg(J_COLOR_SPACE space, int orientation = 1, int columns = 1, int rows = 1) {
  std::vector<std::uint8_t> colors = Colors();
  jpeg_compress_struct jpeg{};
  jpeg_error_mgr errors{};
  // libjpeg needs its error handler in place before the compressor is created, as creation itself
  // can report errors.
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* buffer = nullptr;
  unsigned long length = 0;
  // The library allocates the buffer and may replace it as it grows. Pointer and length are final
  // only after jpeg_finish_compress, and freeing the buffer is left to the caller.
  jpeg_mem_dest(&jpeg, &buffer, &length);
  jpeg.image_width = kWidth;
  jpeg.image_height = kHeight;
  jpeg.input_components = space == JCS_GRAYSCALE ? 1 : space == JCS_CMYK ? 4 : 3;
  jpeg.in_color_space = space;
  // The defaults depend on in_color_space and overwrite the sampling factors, so this call stands
  // after the one and before the others.
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, 100, TRUE);
  jpeg.comp_info[0].h_samp_factor = columns;
  jpeg.comp_info[0].v_samp_factor = rows;
  if (space != JCS_CMYK) {
    // Unit 2 is dots per centimeter. 118 and 79 come to 299.72 and 200.66 per inch, yet the tests
    // expect 300 and 200, the round densities behind such whole numbers.
    jpeg.density_unit = 2;
    jpeg.X_density = 118;
    jpeg.Y_density = 79;
  }
  jpeg_start_compress(&jpeg, TRUE);
  // The Exif block, in which only the orientation varies, has to be written after the start of
  // compression and before the first row.
  if (orientation != 1) {
    const JOCTET camera[] = {
        'E', 'x', 'i', 'f', 0,    0, 'M', 'M', 0, 42, 0, 0, 0,
        8,   0,   1,   1,   0x12, 0, 3,   0,   0, 0,  1, 0, JOCTET(orientation),
        0,   0,   0,   0,   0,    0};
    jpeg_write_marker(&jpeg, JPEG_APP0 + 1, camera, sizeof camera);
  }
  for (int y = 0; y < kHeight; ++y) {
    std::vector<std::uint8_t> row;
    for (int x = 0; x < kWidth; ++x) {
      const std::uint8_t* pixel = &colors[std::size_t(y * kWidth + x) * 3];
      // A gray picture takes just the red value of each pixel, so its last pixel is 250.
      row.insert(row.end(), pixel, pixel + std::min(jpeg.input_components, 3));
      // The inks are stored inverted: 255 means none, and the other three values are then the same
      // as red, green and blue.
      if (space == JCS_CMYK) row.push_back(255);  // no black
    }
    unsigned char* const scanline = row.data();
    jpeg_write_scanlines(&jpeg, const_cast<JSAMPARRAY>(&scanline), 1);
  }
  jpeg_finish_compress(&jpeg);
  Bytes file;
  Append(file, buffer, length);
  jpeg_destroy_compress(&jpeg);
  std::free(buffer);
  return file;
}

// As telephones take them, with a video behind the picture.
Bytes WriteMovingJpeg() {
  Bytes file = WriteJpeg(JCS_RGB);
  // The tail contains FF DA, which starts a scan within a JPEG. A decoder that looked for markers
  // beyond the end of the picture would be misled by it.
  Append(file, "ftypmp4\xFF\xDA\x12\x34", 11);
  return file;
}

Bytes WriteGif(bool interlaced) {
  const std::vector<std::uint8_t> colors = Colors();
  Bytes file;
  int error = 0;
  GifFileType* gif = EGifOpen(
      &file,
      [](GifFileType* g, const GifByteType* data, int length) {
        Append(*static_cast<Bytes*>(g->UserData), data, std::size_t(length));
        return length;
      },
      &error);
  const GifColorType palette[] = {{10, 30, 90}, {250, 30, 90}, {10, 200, 90}, {250, 200, 90}};
  ColorMapObject* map = GifMakeMapObject(4, palette);
  EGifPutScreenDesc(gif, kWidth, kHeight, 8, 0, map);
  EGifPutImageDesc(gif, 0, 0, kWidth, kHeight, interlaced, nullptr);
  std::vector<int> rows;
  // giflib writes rows in the order in which they are given, so the four interlace passes are laid
  // out here: 3, 3, 6 and 12 rows make up the 24.
  if (interlaced) {
    for (int y = 0; y < kHeight; y += 8) rows.push_back(y);
    for (int y = 4; y < kHeight; y += 8) rows.push_back(y);
    for (int y = 2; y < kHeight; y += 4) rows.push_back(y);
    for (int y = 1; y < kHeight; y += 2) rows.push_back(y);
  } else {
    for (int y = 0; y < kHeight; ++y) rows.push_back(y);
  }
  for (const int y : rows) {
    GifPixelType line[kWidth];
    // The index adds 1 for the right half and 2 for the lower half, matching the order of the
    // palette.
    for (int x = 0; x < kWidth; ++x) line[x] = (x >= 16 ? 1 : 0) + (y >= 16 ? 2 : 0);
    EGifPutLine(gif, line, kWidth);
  }
  EGifCloseFile(gif, nullptr);
  // giflib works with its own copy of the map, so this one has to be freed separately.
  GifFreeMapObject(map);
  return file;
}

// A file in memory with the position for the next read or write. It must outlive the TIFF handle,
// whose callbacks hold its address.
struct TiffTarget {
  Bytes file;
  std::size_t at = 0;
};

TIFF* OpenTiff(TiffTarget& target) {
  return TIFFClientOpen(
      "test", "wm", &target,
      [](thandle_t h, void* data, tmsize_t length) -> tmsize_t {
        auto& t = *static_cast<TiffTarget*>(h);
        // A read near the end returns only the bytes that are left, which libtiff recognizes as a
        // short read.
        const std::size_t count = std::min<std::size_t>(length, t.file.size() - t.at);
        std::copy_n(&t.file[t.at], count, static_cast<std::byte*>(data));
        t.at += count;
        return tmsize_t(count);
      },
      [](thandle_t h, void* data, tmsize_t length) -> tmsize_t {
        auto& t = *static_cast<TiffTarget*>(h);
        // libtiff goes back to fill in offsets, so a write may lie inside the file and must not
        // shorten it. Bytes skipped by a seek beyond the end become zero.
        t.file.resize(std::max(t.file.size(), t.at + length));
        std::memcpy(&t.file[t.at], data, length);
        t.at += length;
        return length;
      },
      [](thandle_t h, toff_t offset, int from) -> toff_t {
        auto& t = *static_cast<TiffTarget*>(h);
        return t.at = offset + (from == SEEK_END ? t.file.size() : from == SEEK_CUR ? t.at : 0);
      },
      [](thandle_t) { return 0; },
      [](thandle_t h) -> toff_t { return static_cast<TiffTarget*>(h)->file.size(); }, nullptr,
      nullptr);
}

// A fourth sample is a mask without any content.
Bytes WriteTiff(int pages, int compression, int orientation = 1, int samples = 3) {
  std::vector<std::uint8_t> colors = Colors();
  // Puts a 0 after every three samples, at 3, 7, 11 and so on. The comparison includes the size
  // itself because the last mask sample goes at the very end: i and the size are both 3839 then.
  for (std::size_t i = 3; samples == 4 && i <= colors.size(); i += 4) {
    colors.insert(colors.begin() + i, 0);
  }
  TiffTarget target;
  TIFF* tiff = OpenTiff(target);
  for (int page = 0; page < pages; ++page) {
    for (const auto& [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, kWidth},
                                     {TIFFTAG_IMAGELENGTH, kHeight},
                                     {TIFFTAG_SAMPLESPERPIXEL, samples},
                                     {TIFFTAG_BITSPERSAMPLE, 8},
                                     {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB},
                                     {TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG},
                                     {TIFFTAG_COMPRESSION, compression},
                                     {TIFFTAG_ORIENTATION, orientation},
                                     {TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH}}) {
      TIFFSetField(tiff, tag, value);
    }
    // Each page has a density of its own, 200, 201, 202, by which a test can tell which one was
    // decoded.
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, 200.0 + page);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, 100.0);
    for (int y = 0; y < kHeight; ++y) {
      TIFFWriteScanline(tiff, &colors[std::size_t(y) * kWidth * samples], std::uint32_t(y));
    }
    // Closes the page and starts an empty one, which is why all fields are set again inside the
    // loop.
    TIFFWriteDirectory(tiff);
  }
  // Closing writes out what libtiff still holds, so the file may be returned only afterwards.
  TIFFClose(tiff);
  return target.file;
}

std::uint8_t TileGray(int x, int y) {
  // In the lower right corner 6 * 39 + 23 = 257 wraps to 1. The test calls the same function, so
  // both sides agree.
  return static_cast<std::uint8_t>(6 * x + y);
}

// Gray, with 16 bits a pixel; the last tile of a row is half empty.
Bytes WriteTiffInTiles() {
  constexpr int kTile = 16;
  TiffTarget target;
  TIFF* tiff = OpenTiff(target);
  for (const auto& [tag, value] : {std::pair{TIFFTAG_IMAGEWIDTH, kWidth},
                                   {TIFFTAG_IMAGELENGTH, kHeight},
                                   {TIFFTAG_BITSPERSAMPLE, 16},
                                   {TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK},
                                   {TIFFTAG_TILEWIDTH, kTile},
                                   {TIFFTAG_TILELENGTH, kTile}}) {
    TIFFSetField(tiff, tag, value);
  }
  for (int top = 0; top < kHeight; top += kTile) {
    for (int left = 0; left < kWidth; left += kTile) {
      // The buffer is filled completely even where a tile sticks out: the third one in a row
      // covers columns 32 to 47 of 40. A reader that failed to cut it would show the surplus
      // values.
      std::uint16_t tile[kTile * kTile];
      for (int i = 0; i < kTile * kTile; ++i) {
        // Times 257 repeats the byte in both halves of the sample, and 255 * 257 = 65535 still
        // fits.
        tile[i] = TileGray(left + i % kTile, top + i / kTile) * 257;
      }
      TIFFWriteTile(tiff, tile, left, top, 0, 0);
    }
  }
  TIFFClose(tiff);
  return target.file;
}

// Top down, with the colors in words that the masks divide.
Bytes WriteBmp(int bits) {
  const std::vector<std::uint8_t> colors = Colors();
  // The file header takes 14 bytes, the picture header 40 and the three masks 12; the pixels start
  // at 66.
  Bytes file(66);
  const auto put = [&](std::size_t offset, std::uint32_t value) {
    std::memcpy(&file[offset], &value, sizeof value);
  };
  file[0] = std::byte('B');
  file[1] = std::byte('M');
  put(10, 66);
  put(14, 40);
  put(18, kWidth);
  // A negative height marks the rows as running from top to bottom.
  put(22, std::uint32_t(-kHeight));
  // This field has only two bytes but put writes four, so it must precede the compression at 30,
  // whose lower half it would otherwise clear.
  put(28, bits);
  put(30, 3);
  put(38, 11811);
  put(42, 5906);
  // Red sits in the highest byte, unlike the usual order of 32-bit bitmaps, so colors come out
  // right only if the masks are obeyed.
  const std::uint32_t masks[] = {0xFF000000, 0x00FF0000, 0x0000FF00};
  for (int i = 0; i < 3; ++i) put(54 + 4 * i, masks[i]);
  for (std::size_t i = 0; i < colors.size(); i += 3) {
    const std::uint32_t word =
        std::uint32_t{colors[i]} << 24 | colors[i + 1] << 16 | colors[i + 2] << 8;
    Append(file, &word, 4);
  }
  return file;
}

int FurthestOff(const DecodedPicture& picture, const std::vector<std::uint8_t>& colors) {
  int worst = 0;
  for (std::size_t i = 0; i < colors.size(); ++i) {
    // Decoded pixels are stored blue, green, red. Index 3, the red of the second pixel, is
    // therefore looked up at 3 + 2 - 0 = 5, and index 5, its blue, at 3. Access through at turns a
    // pixel buffer that is too short into a failure.
    const auto value = std::to_integer<int>(picture.Pixels.at(i / 3 * 3 + 2 - i % 3));
    worst = std::max(worst, std::abs(value - colors[i]));
  }
  return worst;
}

TEST(Picture, OfAnyFormatShowsItsColors) {
  const struct {
    const char* name;
    Bytes file;
    PictureFileFormat format;
    // The largest difference allowed per sample: 0 for formats without loss, 4 for JPEG.
    int tolerance;
    // Zero is expected where the file states no density.
    double dpi_x, dpi_y;
  } cases[] = {
      {"PNG", WritePng(), PictureFileFormat::Png, 0, 300, 150},
      {"deep PNG", WritePng(16), PictureFileFormat::Png, 0, 300, 150},
      {"deep interlaced PNG", WritePng(16, PNG_INTERLACE_ADAM7), PictureFileFormat::Png, 0, 300,
       150},
      {"JPEG", WriteJpeg(JCS_RGB), PictureFileFormat::Jpeg, 4, 300, 200},
      {"JPEG with few colors", WriteJpeg(JCS_RGB, 1, 4, 2), PictureFileFormat::Jpeg, 4, 300, 200},
      {"JPEG of inks", WriteJpeg(JCS_CMYK), PictureFileFormat::Jpeg, 4, 0, 0},
      {"JPEG before a video", WriteMovingJpeg(), PictureFileFormat::Jpeg, 4, 300, 200},
      {"GIF", WriteGif(false), PictureFileFormat::Gif, 0, 0, 0},
      {"interlaced GIF", WriteGif(true), PictureFileFormat::Gif, 0, 0, 0},
      {"TIFF", WriteTiff(1, COMPRESSION_LZW), PictureFileFormat::Tiff, 0, 200, 100},
      {"TIFF with a mask", WriteTiff(1, COMPRESSION_LZW, 1, 4), PictureFileFormat::Tiff, 0, 200,
       100},
      {"BMP", WriteBmp(32), PictureFileFormat::Bmp, 0, 300, 150},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(FindPictureFileFormat(c.file), c.format);
    const DecodedPicture picture = DecodePicture(c.file);
    ASSERT_EQ(std::pair(picture.Width, picture.Height), std::pair(kWidth, kHeight));
    EXPECT_LE(FurthestOff(picture, Colors()), c.tolerance);
    EXPECT_NEAR(picture.DpiX, c.dpi_x, 0.05);
    EXPECT_NEAR(picture.DpiY, c.dpi_y, 0.05);
  }
  const DecodedPicture gray = DecodePicture(WriteJpeg(JCS_GRAYSCALE));
  EXPECT_EQ(gray.Samples, 1);
  EXPECT_NEAR(std::to_integer<int>(gray.Pixels.back()), 250, 2);
}

TEST(Picture, HasThePagesOfItsTiff) {
  const Bytes file = WriteTiff(3, COMPRESSION_NONE);
  EXPECT_EQ(CountPicturePages(file), 3);
  // Pages count from 0, so 2 is the third and last, and 3 is refused. A format without pages
  // accepts only page 0.
  EXPECT_EQ(DecodePicture(file, 2).DpiX, 202);
  EXPECT_THROW(DecodePicture(file, 3), EInvalidPicture);
  EXPECT_THROW(DecodePicture(WritePng(), 1), EInvalidPicture);
}

TEST(Picture, InTilesIsCutToItsWidth) {
  const DecodedPicture picture = DecodePicture(WriteTiffInTiles());
  ASSERT_EQ(std::pair(picture.Width, picture.Height), std::pair(kWidth, kHeight));
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // One of the three samples is compared per pixel, over the whole picture, so a tile out of
    // place is noticed.
    ASSERT_EQ(picture.Pixels.at(i * 3), std::byte(TileGray(i % kWidth, i / kWidth))) << i;
  }
}

TEST(Picture, IsUprightHoweverTheCameraWasHeld) {
  constexpr int kLeft = 10, kRight = 250, kTop = 30, kBottom = 200;  // as stored
  const struct {
    int orientation;
    // Red and green at both ends of the top row once upright. With orientation 6 the stored
    // picture needs a quarter turn clockwise, which brings the stored lower left corner to the
    // upper left and the stored upper left to the upper right.
    std::pair<int, int> left, right;  // the upper corners
  } cases[] = {
      {2, {kRight, kTop}, {kLeft, kTop}},       {3, {kRight, kBottom}, {kLeft, kBottom}},
      {4, {kLeft, kBottom}, {kRight, kBottom}}, {5, {kLeft, kTop}, {kLeft, kBottom}},
      {6, {kLeft, kBottom}, {kLeft, kTop}},     {7, {kRight, kBottom}, {kRight, kTop}},
      {8, {kRight, kTop}, {kRight, kBottom}},
  };
  for (const auto& c : cases) {
    for (const Bytes& file :
         {WriteJpeg(JCS_RGB, c.orientation), WriteTiff(1, COMPRESSION_LZW, c.orientation)}) {
      SCOPED_TRACE(c.orientation);
      const DecodedPicture picture = DecodePicture(file);
      // Orientations 5 to 8 exchange the sides, and the densities with them. Both files are stored
      // with the greater density across, so a picture that was lying must end with the smaller one
      // there.
      const bool was_lying = c.orientation >= 5;
      EXPECT_EQ(picture.Width, was_lying ? kHeight : kWidth);
      EXPECT_EQ(picture.Height, was_lying ? kWidth : kHeight);
      EXPECT_EQ(picture.DpiX < picture.DpiY, was_lying);
      for (const auto& [x, color] : {std::pair{0, c.left}, {picture.Width - 1, c.right}}) {
        EXPECT_NEAR(std::to_integer<int>(picture.Pixels[x * 3 + 2]), color.first, 4);
        EXPECT_NEAR(std::to_integer<int>(picture.Pixels[x * 3 + 1]), color.second, 4);
      }
    }
  }
}

// Half a picture must not pass for a whole one, and no damage may do harm.
TEST(Picture, ThatIsDamagedIsRefused) {
  for (const Bytes& file : {WritePng(), WriteJpeg(JCS_RGB), WriteGif(false),
                            WriteTiff(1, COMPRESSION_NONE), WriteBmp(32)}) {
    const std::string name(reinterpret_cast<const char*>(file.data()), 4);
    // The steps widen with the length: every cut up to 8 bytes is tried, then 10, 12, 14, 16, 19
    // and so on. This is dense among the headers and quick over the pixels.
    for (std::size_t length = 0; length < file.size() * 9 / 10; length += 1 + length / 8) {
      EXPECT_THROW(DecodePicture(std::span(file).first(length)), EInvalidPicture)
          << name << " of " << length;
    }
    for (std::size_t i = 2; i < std::min<std::size_t>(file.size(), 300); ++i) {
      Bytes damaged = file;
      // Inverting one byte may leave a picture that can still be decoded, so both outcomes pass;
      // any other exception fails the test.
      damaged[i] = ~damaged[i];
      try {
        DecodePicture(damaged);
      } catch (const EInvalidPicture&) {
      }
    }
  }
}

// The library takes such a length as it is, and clears memory for it.
TEST(Picture, WithAChunkLongerThanItsFileIsRefused) {
  Bytes file = WritePng();
  const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  // A PNG chunk has its length in the four bytes before its name, highest first. The 9 bytes of
  // pHYs thus become 0x7F000009, about two billion, and the decoder has to compare that with the
  // file before libpng acts on it.
  file[text.find("pHYs") - 4] = std::byte(0x7F);
  try {
    DecodePicture(file);
    FAIL();
  } catch (const EInvalidPicture& refusal) {
    EXPECT_STREQ(refusal.what(), "The end of the picture is missing");
  }
}

}  // namespace
}  // namespace station
