#pragma once

#include <cstddef>
#include <span>
#include <vector>

#include "platform/exceptions.h"
#include "platform/pixel_buffer.h"

namespace station {

// Picture files, as scanners, cameras and office programs write them. What is damaged, cut short or
// too large to be a picture throws EInvalidPicture.
struct EInvalidPicture : EStationError {
  using EStationError::EStationError;
};

enum class PictureFileFormat { Unknown, Bmp, Jpeg, Png, Tiff, Gif };

// By the first bytes, whatever the file is called.
PictureFileFormat FindPictureFileFormat(std::span<const std::byte> file);

struct DecodedPicture {
  int Width = 0;
  int Height = 0;
  int Samples = 3;     // blue, green and red; 1: gray, which only JPEG files keep
  PixelBuffer Pixels;  // one byte a sample, rows from the top; white where the file shows nothing
  // Pixels an inch, as the file has them; 0 where it doesn't say.
  double DpiX = 0;
  double DpiY = 0;
};

// Pages of a TIFF file; any other picture has one.
int CountPicturePages(std::span<const std::byte> file);
DecodedPicture DecodePicture(std::span<const std::byte> file, int page = 0);

// A Windows bitmap as it is stored: with a palette, each pixel is one byte that selects a color.
struct IndexedBitmap {
  int BitsPerPixel = 0;
  std::vector<std::byte> Palette;  // blue, green and red; empty: the pixels hold the colors
  DecodedPicture Picture;
};
IndexedBitmap DecodeBitmap(std::span<const std::byte> file);

}  // namespace station
