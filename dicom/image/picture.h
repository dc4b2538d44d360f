#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "platform/exported.h"
#include "platform/pixel_buffer.h"
#include "platform/vcl_types.h"

namespace station {

// Pixels on their way into an image: rows from the top, each from a new byte on; color as blue,
// green and red; single bits with the first pixel in the lowest one.
struct NativePicture {
  std::string PhotometricInterpretation = "MONOCHROME2";  // or "RGB"
  int Columns = 0;
  int Rows = 0;
  int SamplesPerPixel = 1;
  int BitsAllocated = 8;
  int BitsStored = 8;
  int HighBit = 7;
  int PixelRepresentation = 0;
  PixelBuffer Pixels;

  std::size_t RowBytes() const {
    return (std::size_t(Columns) * SamplesPerPixel * BitsAllocated + 7) / 8;
  }
};

// The first page of a BMP, JPEG, PNG, TIFF or GIF file, in color unless it is a gray JPEG. Throws
// EInvalidPicture (platform/picture.h).
VEXDRA_EXPORTED NativePicture ImportPicture(std::span<const std::byte> file);
// A Windows bitmap as it is stored: of single bits where it has them, and gray where it has a
// palette.
VEXDRA_EXPORTED NativePicture ImportWin3DIB(std::span<const std::byte> file);

VEXDRA_EXPORTED void FlipRows(NativePicture& picture);

// Keeps what lies in the rectangle, right and bottom excluded. What would leave fewer than 8 rows
// or columns changes nothing. Single bits are cut at whole bytes.
VEXDRA_EXPORTED void CropImage(NativePicture& picture, const TRect& rect);

// The rectangle within a light border, as scanners leave one. What is at least `white` belongs to
// it; 0 stands for nine tenths of the brightest value.
VEXDRA_EXPORTED TRect FindContent(const NativePicture& picture, int white = 0);

}  // namespace station
