/*
 * Puts a finished movie file into a DICOM object as its pixel data and makes the object's image
 * attributes agree with it. StoreMovie reads the whole file into memory, picks a transfer syntax
 * by the movie's rate of blocks, adds the bytes as a single frame, and then has DescribePixels
 * overwrite size, colors and bit depth. StatedFrames only reads the count that an object claims,
 * for callers to compare with what was decoded.
 */
#include "ostravellin/stored_video.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <limits>
#include <stdexcept>
#include <string_view>
#include <vector>

namespace ostravellin {

int StatedFrames(_DcmFileFormatHnd* object) {
  const std::string_view text = DCMGetDICOMTagStr(DCMGetDICOMDataset(object), 0x0028, 0x0008);
  // from_chars accepts no leading spaces, so they are skipped here. It stops at padding behind the
  // number, and leaves 0 where there is none: " 12 " gives 12.
  const char* const first = std::ranges::find_if(text, [](char c) { return c != ' '; });
  int frames = 0;
  std::from_chars(first, text.end(), frames);
  return frames;
}

void DescribePixels(_DcmFileFormatHnd* object, const PixelForm& form) {
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  // Samples, planar configuration, rows, columns, bits allocated, bits stored, high bit and pixel
  // representation: unsigned bytes, whose highest bit is number 7.
  const struct {
    std::uint16_t element;
    int value;
  } numbers[] = {{0x0002, form.samples},
                 {0x0006, 0},
                 {0x0010, form.rows},
                 {0x0011, form.columns},
                 {0x0100, 8},
                 {0x0101, 8},
                 {0x0102, 7},
                 {0x0103, 0}};
  for (const auto& [element, value] : numbers) {
    DCMSetDICOMTagUint16(dataset, 0x0028, element, static_cast<std::uint16_t>(value));
  }
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0004, form.photometric);
  DCMSetDICOMTagStr(dataset, 0x0028, 0x0008, std::to_string(form.frames).c_str());
}

std::size_t StoreMovie(_DcmFileFormatHnd* object, const Movie& movie,
                       const std::string& movie_file) {
  const std::size_t length = std::filesystem::file_size(movie_file);
  // DCMAddFrame takes the length in 32 bits. The highest value is refused too, as DICOM reserves
  // it for an undefined length.
  if (length >= std::numeric_limits<std::uint32_t>::max()) {
    throw std::runtime_error("The video is too long for a DICOM file");
  }
  std::vector<char> bytes(length);
  if (!std::ifstream(movie_file, std::ios::binary).read(bytes.data(), std::ssize(bytes))) {
    throw std::runtime_error("The video can't be read from " + movie_file);
  }

  // Level 4.1 has as many blocks of 16 x 16 pixels a second.
  constexpr double kBlockSize = 256, kMostBlocks = 245'760;
  // The frame time is in ms. 1920 x 1080 at 40 ms makes 8,100 blocks 25 times a second, 202,500 in
  // all, which fits level 4.1; at 20 ms it is 405,000, which takes 4.2.
  const double blocks = movie.columns / kBlockSize * movie.rows * 1000 / movie.frame_time;
  const int syntax =
      blocks <= kMostBlocks ? QUENNIC_SYNTAX_MPEG4_LEVEL_4_1 : QUENNIC_SYNTAX_MPEG4_LEVEL_4_2_2D;
  DcmPixelSequence* pixels = DCMPrepareMultiFrame(object, syntax);
  if (!pixels || !DCMAddFrame(pixels, bytes.data(), static_cast<std::uint32_t>(length))) {
    throw std::runtime_error("The object doesn't take the video");
  }
  DCMSetDICOMXferEnum(object, syntax);

  DescribePixels(object, {.photometric = kMovieColors,
                          .columns = movie.columns,
                          .rows = movie.rows,
                          .frames = movie.frames});
  DcmItem* const dataset = DCMGetDICOMDataset(object);
  for (const std::uint16_t palette : {0x1101, 0x1102, 0x1103, 0x1201, 0x1202, 0x1203}) {
    DCMRemoveDICOMTag(dataset, 0x0028, palette);  // the movie has the colors themselves
  }
  const double uncompressed = 3.0 * movie.columns * movie.rows * movie.frames;
  DCMSetDICOMTagStr(dataset, 0x0028, 0x2110, "01");
  // The compression ratio, against 3 bytes a pixel. Rounding could give 0 for a tiny movie in a
  // larger file, so it is at least 1.
  DCMSetDICOMTagFloat64(dataset, 0x0028, 0x2112, std::max(std::round(uncompressed / length), 1.0));
  DCMSetDICOMTagStr(dataset, 0x0028, 0x2114, "ISO_14496_10");
  return length;
}

}  // namespace ostravellin
