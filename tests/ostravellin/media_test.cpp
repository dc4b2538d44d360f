/*
 * Checks how media files become DICOM objects and how films in DICOM become H.264 video. `Import`
 * writes bytes to a file and hands it to `DCMImportMediaFile`; the transcoding tests build their
 * objects with `MakeFilm` or from an encoded stream. `Show` then decodes a frame and reads its
 * brightness near three corners, which tells both which frame it is and how it is turned. A video
 * leaves a work file that the caller has to delete, and `DCMGetMediaError` tells why a call
 * failed.
 */
#include <gmock/gmock.h>
#include <png.h>
#include <tiffio.h>
#include <turbojpeg.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "ostravellin.h"
#include "quennic.hpp"
#include "tests/support/encode_video.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

// The length of the films that `MakeFilm` builds, and also that of the encoded videos, as the
// first test expects.
constexpr int kFrames = 10;

// What becomes of a media file.
struct Imported {
  bool succeeded = false;
  // Made in advance, since the import fills an existing object. It is owned here, whether or not
  // the import succeeds.
  quennic::ObjectOwner object{DCMNewDDO()};
  std::string photometric;
  std::uint16_t samples = 0, rows = 0, columns = 0, allocated = 0, stored = 0, high_bit = 0;
  std::int32_t frames = 0;
  double frame_time = 0;
  std::int64_t length = 0;
  std::string work_file;
};

class MediaTest : public testing::Test {
 protected:
  Imported Import(const std::string& content) {
    const std::string file = folder_ / "media";
    WriteWholeFile(file, content);
    Imported result;
    const char* photometric = "";
    // Not initialised, so the import has to leave a terminated string here even when it fails.
    char work_file[OSTRAVELLIN_PATH];
    result.succeeded = DCMImportMediaFile(
        file.c_str(), result.object.get(), &photometric, &result.samples, &result.rows,
        &result.columns, &result.allocated, &result.stored, &result.high_bit, &result.frames,
        &result.frame_time, &result.length, work_file);
    // Copied into the result, which then doesn't depend on the library's own text.
    result.photometric = photometric;
    result.work_file = work_file;
    return result;
  }

  // How bright a frame is near its upper left, upper right and lower left corner; nothing when
  // there is no such frame.
  static std::vector<int> Show(_DcmFileFormatHnd* object, int frame) {
    DcmItem* const dataset = DCMGetDICOMDataset(object);
    const int rows = DCMGetDICOMTagUint16(dataset, 0x0028, 0x0010);
    const int columns = DCMGetDICOMTagUint16(dataset, 0x0028, 0x0011);
    // Three bytes per pixel, also for gray, whose three values have to be equal.
    std::vector<std::uint8_t> pixels(std::size_t(rows) * columns * 3);
    if (!DCMReadVideoFrame(object, frame, pixels.data())) return {};
    const auto gray = [&](int x, int y) {
      const std::uint8_t* const pixel = &pixels[(y * columns + x) * 3];
      EXPECT_EQ(pixel[0], pixel[1]);
      EXPECT_EQ(pixel[2], pixel[1]);
      return pixel[1];
    };
    return {gray(1, 1), gray(columns - 2, 1), gray(1, rows - 2)};
  }

  const TempFolder folder_;
};

TEST_F(MediaTest, AVideoBecomesAMovieThatPlaysFromWithinAFile) {
  const Imported video = Import(EncodeBrighteningVideo());
  ASSERT_TRUE(video.succeeded) << DCMGetMediaError();
  EXPECT_EQ(DCMGetDICOMXferEnum(video.object.get()), QUENNIC_SYNTAX_MPEG4_LEVEL_4_1);
  EXPECT_EQ(video.photometric, "YBR_PARTIAL_420");
  EXPECT_EQ(std::pair(int(video.columns), int(video.rows)), std::pair(320, 240));
  EXPECT_EQ(video.frames, kFrames);
  // In milliseconds: 25 frames per second.
  EXPECT_DOUBLE_EQ(video.frame_time, 40);
  EXPECT_TRUE(DCMIsCineImage(video.object.get()));
  for (const int frame : {0, 7, kFrames - 1}) {
    const std::vector<int> shown = Show(video.object.get(), frame);
    ASSERT_EQ(shown.size(), 3u) << frame;
    EXPECT_NEAR(shown[0], GrayOf(frame), 4);
    // The upper right corner is white in each frame, while the left side brightens. This lets the
    // cases below tell a turn from a reflection.
    EXPECT_NEAR(shown[1], 255, 4);
  }
  EXPECT_TRUE(Show(video.object.get(), kFrames).empty());

  std::string movie = ReadWholeFile(video.work_file);
  // The index comes before the pictures, so a player can start without reading to the end.
  EXPECT_LT(movie.find("moov"), movie.find("mdat"));
  // The encoder's note in its stream: what is encoded once more has a new one.
  movie.replace(movie.find("x264 - core"), 4, "mark");
  const Imported again = Import(movie);
  ASSERT_TRUE(again.succeeded) << DCMGetMediaError();
  EXPECT_NE(ReadWholeFile(again.work_file).find("mark - core"), std::string::npos);
  EXPECT_EQ(again.frames, kFrames);

  // Numbers of 16.16 bits, high byte first: 00 01 00 00 is 1 and FF FF 00 00 is -1. The fourth
  // byte is the zero that ends each literal.
  constexpr char kOne[] = "\0\1\0", kMinusOne[] = "\xFF\xFF\0", kZero[] = "\0\0\0";
  const struct {
    const char *name, *matrix[5];
    int columns, rows;
    std::vector<int> shown;
  } cases[] = {
      {"held upright",
       {kZero, kOne, kZero, kMinusOne, kZero},
       240,
       320,
       {GrayOf(0), GrayOf(0), 255}},
      {"mirrored", {kMinusOne, kZero, kZero, kZero, kOne}, 320, 240, {255, GrayOf(0), 255}}};
  // With a quarter turn to the right, the white right side comes to lie at the bottom: 320 x 240
  // becomes 240 x 320, and only the lower left point is white. Mirrored, the white side is on the
  // left, so both left points are white.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The matrix starts 44 bytes after the box's name, behind its times, number, duration, layer
    // and volume. The first five of its nine values are enough for a turn or a reflection; each
    // case sets all five, so nothing of the case before remains.
    for (int i = 0; i < 5; ++i) movie.replace(movie.find("tkhd") + 44 + i * 4, 4, c.matrix[i], 4);
    const Imported turned = Import(movie);
    ASSERT_TRUE(turned.succeeded) << DCMGetMediaError();
    EXPECT_EQ(std::pair(int(turned.columns), int(turned.rows)), std::pair(c.columns, c.rows));
    const std::vector<int> shown = Show(turned.object.get(), 0);
    ASSERT_EQ(shown.size(), c.shown.size());
    for (std::size_t i = 0; i < shown.size(); ++i) EXPECT_NEAR(shown[i], c.shown[i], 6) << i;
  }
}

TEST_F(MediaTest, AVideoWithPausesLastsAsLongAsBefore) {
  const Imported video = Import(EncodeVideo(
      {.encoder = "mpeg4", .pause = 9, .container = "mp4"}, [](AVFrame& frame, int number) {
        for (int plane = 0; plane < 3; ++plane) {
          // Half of the frame's height is the upper half of the brightness plane, and all rows of
          // the two colour planes, which have half as many. The same size therefore fits all
          // three.
          std::memset(frame.data[plane], 16 + number, frame.linesize[plane] * frame.height / 2);
        }
      }));
  ASSERT_TRUE(video.succeeded) << DCMGetMediaError();
  EXPECT_EQ(video.frames, kFrames);
  // An object has one frame time for all its frames, so a pause is spread over them: 10 frames of
  // 80 ms last 800 ms.
  EXPECT_DOUBLE_EQ(video.frame_time, 80);
}

TEST_F(MediaTest, WhatIsNoWholeVideoLeavesNothingBehind) {
  const Imported video = Import(EncodeBrighteningVideo());
  const std::string movie = ReadWholeFile(video.work_file);
  // A work file left in the folder would be counted below.
  std::filesystem::remove(video.work_file);
  std::string garbled = movie;
  // The index comes before "mdat" and stays intact; only the pictures after it are overwritten.
  std::fill(garbled.begin() + garbled.find("mdat") + 4, garbled.end(), '\x55');
  const std::string flash = EncodeBrighteningVideo({.encoder = "flv", .container = "flv"});
  const std::pair<const char*, std::string> cases[] = {
      {"nothing", ""},
      {"noise", std::string(10'000, '\x47')},
      {"a document", "%PDF-1.4\n%%EOF"},
      {"half a movie", movie.substr(0, movie.size() * 2 / 3)},
      {"half a Flash film", flash.substr(0, flash.size() * 2 / 3)},
      {"an index without its movie", garbled},
      {"half a picture", "\x89PNG\r\n\x1A\n"},
      // Would have us read whatever file it names.
      {"a playlist", "#EXTM3U\n#EXTINF:1,\n" + std::string(folder_ / "movie.ts") + "\n"}};
  // The film that the playlist names exists and could be played, so its refusal is not due to a
  // missing file.
  WriteWholeFile(folder_ / "movie.ts", EncodeBrighteningVideo());
  for (const auto& [name, content] : cases) {
    SCOPED_TRACE(name);
    const Imported result = Import(content);
    EXPECT_FALSE(result.succeeded);
    EXPECT_STRNE(DCMGetMediaError(), "");
    EXPECT_FALSE(DCMHasImagePixels(result.object.get(), 0));
    // The two are `media`, which `Import` writes, and `movie.ts`. A third would be something the
    // import left behind.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.Path()), {}), 2);
  }
}

TEST_F(MediaTest, APictureKeepsItsPixels) {
  constexpr int kWidth = 3, kHeight = 2;
  std::vector<std::uint8_t> colors(kWidth * kHeight * 3, 9);  // red, green and blue
  colors[0] = 200;
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = kWidth;
  image.height = kHeight;
  image.format = PNG_FORMAT_RGB;
  std::string png(1000, '\0');
  // Goes in as the room in the buffer and comes back as the length of the picture.
  png_alloc_size_t size = png.size();
  ASSERT_TRUE(png_image_write_to_memory(&image, png.data(), &size, 0, colors.data(), 0, nullptr));
  const Imported picture = Import(png.substr(0, size));
  ASSERT_TRUE(picture.succeeded) << DCMGetMediaError();
  // Only videos need a work file.
  EXPECT_EQ(picture.work_file, "");
  EXPECT_EQ(picture.photometric, "RGB");
  EXPECT_EQ(picture.frames, 1);
  std::array<std::uint8_t, kWidth * kHeight * 3> read;
  ASSERT_TRUE(DCMReadImagePixels(picture.object.get(), 1, read.data()));
  // Pixels are read as blue, green and red, so the 200 that was first in its pixel is now third.
  EXPECT_EQ(std::vector(read.begin(), read.begin() + 4), std::vector<std::uint8_t>({9, 9, 200, 9}));
}

TEST_F(MediaTest, AFaxHasAllItsPagesInTheirProportions) {
  const std::string file = folder_ / "fax.tif";
  TIFF* const tiff = TIFFOpen(file.c_str(), "w");
  // Eight pixels of one bit make a single byte per line.
  constexpr int kWidth = 8, kHeights[] = {3, 5, 4};
  for (const int height : kHeights) {
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4);
    TIFFSetField(tiff, TIFFTAG_XRESOLUTION, 204.0);
    TIFFSetField(tiff, TIFFTAG_YRESOLUTION, 98.0);
    // With `MINISWHITE`, a set bit is black.
    std::uint8_t black = 0xFF;
    for (int y = 0; y < height; ++y) TIFFWriteScanline(tiff, &black, y);
    TIFFWriteDirectory(tiff);
  }
  // Completes the file, which is read back next.
  TIFFClose(tiff);
  const Imported fax = Import(ReadWholeFile(file));
  ASSERT_TRUE(fax.succeeded) << DCMGetMediaError();
  // All frames of an object have the same size, so the tallest page decides and the others are
  // filled up.
  EXPECT_EQ(std::pair(fax.frames, fax.rows), std::pair(3, std::uint16_t(5)));
  // Height to width of a pixel. Lines are 1/98 inch apart and dots 1/204 inch, which makes 204 to
  // 98.
  EXPECT_STREQ(DCMGetDICOMTagStr(DCMGetDICOMDataset(fax.object.get()), 0x0028, 0x0034), "204\\98");
  EXPECT_EQ(DCMGetDICOMXferEnum(fax.object.get()), QUENNIC_SYNTAX_JPEG_2000_LOSSLESS)
      << "long scans would take gigabytes of memory";
  for (int page = 0; page < 3; ++page) {
    std::array<std::uint8_t, kWidth * 5 * 3> pixels;
    ASSERT_TRUE(DCMReadImagePixels(fax.object.get(), page + 1, pixels.data()));
    // Page 1 has 8 x 3 black pixels, so 72 of its 120 bytes are 0; the two lines added below must
    // not be.
    EXPECT_EQ(std::ranges::count(pixels, 0), kWidth * kHeights[page] * 3) << "the rest is white";
  }
}

// A photograph of 32 x 16 pixels, black on its left half and white on the right.
std::string MakePhotograph() {
  constexpr int kWidth = 32, kHeight = 16;
  std::vector<unsigned char> pixels;
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // The edge at column 16 falls between two blocks of 16 x 16 pixels, so each block has a single
    // shade and compression doesn't blur it.
    pixels.insert(pixels.end(), 3, i % kWidth < kWidth / 2 ? 0 : 255);
  }
  const std::unique_ptr<void, int (*)(tjhandle)> encoder(tjInitCompress(), tjDestroy);
  // Room for the worst case, as `TJFLAG_NOREALLOC` forbids the encoder to replace the string's
  // memory by its own.
  std::string jpeg(tjBufSize(kWidth, kHeight, TJSAMP_420), '\0');
  auto* bytes = reinterpret_cast<unsigned char*>(jpeg.data());
  unsigned long size = jpeg.size();
  EXPECT_EQ(tjCompress2(encoder.get(), pixels.data(), kWidth, 0, kHeight, TJPF_RGB, &bytes, &size,
                        TJSAMP_420, 90, TJFLAG_NOREALLOC),
            0);
  return jpeg.substr(0, size);
}

TEST_F(MediaTest, OnlyAGifWithSeveralPicturesIsAFilm) {
  // The lengths are spelled out because the bytes contain zeros, at which a plain literal would
  // end.
  const std::string header("GIF89a\1\0\1\0\x80\0\0\xFF\xFF\xFF\0\0\0", 19);
  const std::string duration("\x21\xF9\4\0\x0A\0\0\0", 8);
  const std::string white = duration + std::string("\x2C\0\0\0\0\1\0\1\0\0\2\2\x44\1\0", 15);
  const std::string black = duration + std::string("\x2C\0\0\0\0\1\0\1\0\0\2\2\x4C\1\0", 15);
  // The same file with one picture is a still image, although it has a duration.
  EXPECT_EQ(Import(header + white + ";").photometric, "RGB");
  const Imported film = Import(header + white + black + ";");
  EXPECT_EQ(film.frames, 2) << DCMGetMediaError();
  EXPECT_THAT(Show(film.object.get(), 0), testing::Each(testing::Gt(250)));
  EXPECT_THAT(Show(film.object.get(), 1), testing::Each(testing::Lt(5)));
}

TEST_F(MediaTest, APhotographIsTurnedUprightAndForgetsWhereItWasTaken) {
  // What a camera notes that was turned to the right: a directory with the one entry "6".
  const std::string note(
      "\xFF\xE1\0\x26"
      "Exif\0\0II*\0\x08\0\0\0"
      "\1\0\x12\1\3\0\1\0\0\0\6\0\0\0\0\0\0\0HOME",
      40);
  // Goes behind the first two bytes, the mark that starts each JPEG. The note is 40 bytes long: 2
  // for its own mark and 0x26 = 38 for the rest.
  const Imported photograph = Import(MakePhotograph().insert(2, note));
  ASSERT_TRUE(photograph.succeeded) << DCMGetMediaError();
  // Turned to the right, 32 x 16 pixels become 16 columns and 32 rows, with the black left half on
  // top.
  EXPECT_EQ(std::pair(int(photograph.columns), int(photograph.rows)), std::pair(16, 32));
  EXPECT_EQ(DCMGetDICOMXferEnum(photograph.object.get()), QUENNIC_SYNTAX_JPEG_BASELINE);
  std::vector<std::uint8_t> pixels(16 * 32 * 3);
  ASSERT_TRUE(DCMReadImagePixels(photograph.object.get(), 1, pixels.data()));
  EXPECT_LT(pixels.front(), 20);
  EXPECT_GT(pixels.back(), 235);
  ASSERT_TRUE(DCMSaveDDO(photograph.object.get(), (folder_ / "photograph.dcm").c_str()));
  // "HOME" stands in for the place in the camera's note, which must not get into the saved object.
  EXPECT_EQ(ReadWholeFile(folder_ / "photograph.dcm").find("HOME"), std::string::npos);
}

// Frames of one shade each, as an ultrasound device sends them.
quennic::ObjectOwner MakeFilm(int samples, int bits, int window) {
  constexpr int kRows = 33, kColumns = 43;  // odd
  quennic::ObjectOwner film(DCMNewDDO());
  for (int frame = 0; frame < kFrames; ++frame) {
    // From 30 to 210 in steps of 20, which fits a byte and has to match `GrayOf`. With 16 bits,
    // both bytes of a value get the same number.
    std::vector<std::uint8_t> pixels(kRows * kColumns * samples * bits / 8, 30 + 20 * frame);
    EXPECT_TRUE(DCMSetImagePixel(
        film.get(), frame + 1, samples, samples == 3 ? "RGB" : "MONOCHROME2", kRows, kColumns, bits,
        bits, bits - 1, 0, 1, 0, pixels.data(), pixels.size(), nullptr, 75, 1, false));
  }
  DcmItem* const dataset = DCMGetDICOMDataset(film.get());
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, std::to_string(kFrames).c_str());
  // Times between frames, deliberately uneven.
  DCMSetDICOMTagStr(dataset, 0x0018, 0x1065, "0\\20\\30\\25");
  DCMSetDICOMTagStr(dataset, 0x0010, 0x0020, "P1");
  if (window) {
    // Centre and width: 256 gives 128 and 256, all grays of 8 bits, while 100 covers only the
    // lower ones.
    DCMSetDICOMTagFloat64(dataset, 0x0028, 0x1050, window / 2);
    DCMSetDICOMTagFloat64(dataset, 0x0028, 0x1051, window);
  }
  return film;
}

TEST_F(MediaTest, FilmsBecomeVideosUnlessThatLosesMoreThanSharpness) {
  // Video has 8 bits per value and no window to adjust. A film is refused when that would lose
  // gray values: with 16 bits, or with a window narrower than the full range.
  const struct {
    const char* name;
    int samples, bits, window;
    bool expected;
    const char* frame_time = nullptr;
  } cases[] = {{"color", 3, 8, 0, true},
               {"gray", 1, 8, 0, true},
               {"an image every ten minutes", 1, 8, 0, true, "600000"},
               {"gray from black to white", 1, 8, 256, true},
               {"gray with a window", 1, 8, 100, false},
               {"gray of 16 bits", 1, 16, 0, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const quennic::ObjectOwner film = MakeFilm(c.samples, c.bits, c.window);
    if (c.frame_time) {
      // In milliseconds: 600,000 are ten minutes.
      DCMSetDICOMTagStr(DCMGetDICOMDataset(film.get()), 0x0018, 0x1063, c.frame_time);
    }
    _DcmFileFormatHnd* made = nullptr;
    char work_file[OSTRAVELLIN_PATH];
    ASSERT_EQ(DCMTranscodeJpegOrJpeg2000LossyToMedia(film.get(), &made, work_file), c.expected)
        << DCMGetMediaError();
    // Takes over the object; after a refusal there is none.
    const quennic::ObjectOwner video(made);
    if (!c.expected) continue;
    std::filesystem::remove(work_file);
    for (const int frame : {0, 5, kFrames - 1}) {
      const std::vector<int> shown = Show(video.get(), frame);
      ASSERT_EQ(shown.size(), 3u);
      for (const int gray : shown) EXPECT_NEAR(gray, GrayOf(frame), 3);
    }
    DcmItem* const dataset = DCMGetDICOMDataset(video.get());
    EXPECT_STREQ(DCMGetDICOMTagStr(dataset, 0x0010, 0x0020), "P1");
    // Marks the object as having been compressed with loss.
    EXPECT_STREQ(DCMGetDICOMTagStr(dataset, 0x0028, 0x2110), "01");
    EXPECT_EQ(DCMGetDICOMTagUint16(dataset, 0x0028, 0x0011), 44) << "an even side";

    // What is H.264 stays as it is.
    EXPECT_FALSE(DCMTranscodeDicomMediaToH264Profile(video.get(), &made, work_file));
    // `made` still pointed to the object that `video` owns, so the refusal has to clear it.
    EXPECT_FALSE(made);
  }
}

TEST_F(MediaTest, AFilmThatOnlyTellsItsRateKeepsItsSpeed) {
  for (const std::uint16_t group : {0x0018, 0x0008}) {
    const quennic::ObjectOwner film = MakeFilm(3, 8, 0);
    DcmItem* const dataset = DCMGetDICOMDataset(film.get());
    // Otherwise the times between frames would still tell the speed, and not the rate alone.
    DCMRemoveDICOMTag(dataset, 0x0018, 0x1065);
    DCMSetDICOMTagStr(dataset, group, group == 0x0018 ? 0x0040 : 0x2144, "50");
    _DcmFileFormatHnd* made = nullptr;
    char work_file[OSTRAVELLIN_PATH];
    ASSERT_TRUE(DCMTranscodeJpegOrJpeg2000LossyToMedia(film.get(), &made, work_file));
    const quennic::ObjectOwner video(made);
    std::filesystem::remove(work_file);
    // 50 frames per second are 1000 / 50 = 20 ms each.
    EXPECT_EQ(DCMGetDICOMTagFloat64(DCMGetDICOMDataset(made), 0x0018, 0x1063), 20);
  }
}

TEST_F(MediaTest, AnOlderVideoBecomesH264) {
  const std::string stream = EncodeBrighteningVideo();
  const quennic::ObjectOwner old(DCMNewDDO());
  // The whole stream goes in as one frame. Only the transfer syntax calls it MPEG-2, and that is
  // what decides: an object already marked as H.264 was refused above.
  DCMAddFrame(DCMPrepareMultiFrame(old.get(), QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL), stream.data(),
              static_cast<std::uint32_t>(stream.size()));
  DCMSetDICOMXferEnum(old.get(), QUENNIC_SYNTAX_MPEG2_MAIN_LEVEL);
  _DcmFileFormatHnd* made = nullptr;
  char work_file[OSTRAVELLIN_PATH];
  ASSERT_TRUE(DCMTranscodeDicomMediaToH264Profile(old.get(), &made, work_file))
      << DCMGetMediaError();
  const quennic::ObjectOwner video(made);
  std::filesystem::remove(work_file);
  EXPECT_EQ(DCMGetDICOMXferEnum(made), QUENNIC_SYNTAX_MPEG4_LEVEL_4_1);
  const std::vector<int> shown = Show(made, 7);
  ASSERT_EQ(shown.size(), 3u);
  EXPECT_NEAR(shown[0], GrayOf(7), 4);

  // A frame that it says to have, and which can't be read, would be lost.
  DCMSetDICOMTagStr(DCMGetDICOMDataset(old.get()), 0x0028, 0x0008, "11");
  EXPECT_FALSE(DCMTranscodeDicomMediaToH264Profile(old.get(), &made, work_file));
}

}  // namespace
}  // namespace station
