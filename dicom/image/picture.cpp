#include "dicom/image/picture.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <utility>

#include "quennic.h"

namespace station {
namespace {

constexpr int kSmallestSide = 8;

using ImportFunction = decltype(&DCMImportJPEG);

NativePicture Import(ImportFunction import, const std::string& path, const char* failure) {
  const char* photometric = nullptr;
  std::uint16_t samples = 0, rows = 0, columns = 0, allocated = 0, stored = 0, high_bit = 0;
  void* pixels = nullptr;
  std::uint32_t length = 0;
  const bool is_read = import(path.c_str(), &photometric, &samples, &rows, &columns, &allocated,
                              &stored, &high_bit, &pixels, &length);
  const std::unique_ptr<void, decltype(&std::free)> owner(pixels, &std::free);
  NativePicture picture{
      photometric ? photometric : "", columns, rows, samples, allocated, stored, high_bit, 0, {}};
  if (!is_read || !pixels || length < picture.RowBytes() * rows) throw std::runtime_error(failure);
  const auto* bytes = static_cast<const std::byte*>(pixels);
  picture.Pixels.assign(bytes, bytes + picture.RowBytes() * rows);
  return picture;
}

// The number of the first line that has content, or of all lines without any. A few dark pixels in
// a row are dust.
template <class IsEmpty>
int FirstLineWithContent(int lines, int length, int needed, IsEmpty is_empty) {
  int found = 0;
  for (int line = 0; line < lines; ++line) {
    for (int i = 0; i < length; ++i) {
      found = is_empty(line, i) ? 0 : found + 1;
      if (found == needed) return line;
    }
  }
  return lines;
}

// What a bitmap file says of itself.
struct BitmapHeader {
  std::uint32_t pixel_offset, header_size, bits, compression;
  std::int32_t width, height;
};

template <class T>
T ReadAt(std::span<const std::byte> file, std::size_t offset) {
  T value;
  if (offset + sizeof value > file.size()) throw std::runtime_error("Invalid Windows Bitmap");
  std::memcpy(&value, file.data() + offset, sizeof value);
  return value;
}

BitmapHeader ReadBitmapHeader(std::span<const std::byte> file) {
  if (ReadAt<std::uint16_t>(file, 0) != 0x4D42) throw std::runtime_error("Invalid Windows Bitmap");
  return {.pixel_offset = ReadAt<std::uint32_t>(file, 10),
          .header_size = ReadAt<std::uint32_t>(file, 14),
          .bits = ReadAt<std::uint16_t>(file, 28),
          .compression = ReadAt<std::uint32_t>(file, 30),
          .width = ReadAt<std::int32_t>(file, 18),
          .height = ReadAt<std::int32_t>(file, 22)};
}

using GrayPalette = std::array<std::byte, 256>;

GrayPalette ReadPalette(std::span<const std::byte> file, const BitmapHeader& header) {
  GrayPalette grays{};
  for (std::size_t i = 0; i < std::size_t(1) << header.bits; ++i) {
    const std::size_t entry = 14 + header.header_size + 4 * i;
    if (entry + 4 > header.pixel_offset) break;  // a palette may be shorter
    const auto part = [&](int k) { return ReadAt<std::uint8_t>(file, entry + k); };
    grays[i] = std::byte(static_cast<int>(0.3 * part(2) + 0.59 * part(1) + 0.11 * part(0)));
  }
  return grays;
}

// One row as it is stored: single bits have the first pixel in the highest one.
void ReadBitmapRow(const std::byte* stored, std::uint32_t bits, const GrayPalette& grays,
                   std::span<std::byte> row) {
  switch (bits) {
    case 1:
      for (std::size_t i = 0; i < row.size() * 8; ++i) {
        const int bit = static_cast<int>(stored[i / 8] >> (7 - i % 8)) & 1;
        const bool is_light = grays[bit] > grays[1 - bit];
        row[i / 8] |= std::byte(is_light ? 1 << i % 8 : 0);
      }
      break;
    case 8:
      for (std::size_t i = 0; i < row.size(); ++i) row[i] = grays[std::to_integer<int>(stored[i])];
      break;
    case 24:
      std::copy_n(stored, row.size(), row.begin());
      break;
    default:
      for (std::size_t i = 0; i < row.size() / 3; ++i) {
        std::copy_n(stored + 4 * i, 3, row.begin() + 3 * i);
      }
  }
}

}  // namespace

NativePicture ImportJPEG(const std::string& path) {
  NativePicture picture = Import(DCMImportJPEG, path, "Invalid JPEG Image");
  if (picture.SamplesPerPixel == 3) {  // comes with red first
    for (std::size_t i = 0; i + 2 < picture.Pixels.size(); i += 3) {
      std::swap(picture.Pixels[i], picture.Pixels[i + 2]);
    }
  }
  return picture;
}

NativePicture ImportTIFF(const std::string& path) {
  return Import(DCMImportTIFF, path, "Invalid TIFF Image");
}

NativePicture ImportWin3DIB(std::span<const std::byte> file) {
  const BitmapHeader header = ReadBitmapHeader(file);
  if (header.compression != 0) {
    throw std::runtime_error("Cannot read compressed Windows Bitmaps");
  }
  const std::int64_t width = header.width, height = std::abs(std::int64_t(header.height));
  const std::int64_t stored_row = (width * header.bits + 31) / 32 * 4;
  if ((header.bits != 1 && header.bits != 8 && header.bits != 24 && header.bits != 32) ||
      width < 1 || width > UINT16_MAX || height < 1 || height > UINT16_MAX ||
      header.pixel_offset + stored_row * height > std::int64_t(file.size())) {
    throw std::runtime_error("Invalid Windows Bitmap");
  }
  NativePicture picture;
  picture.Columns = static_cast<int>(width);
  picture.Rows = static_cast<int>(height);
  if (header.bits == 1) picture.BitsAllocated = picture.BitsStored = 1, picture.HighBit = 0;
  if (header.bits >= 24) picture.SamplesPerPixel = 3, picture.PhotometricInterpretation = "RGB";

  const GrayPalette grays = header.bits <= 8 ? ReadPalette(file, header) : GrayPalette();
  const std::size_t row_bytes = picture.RowBytes();
  picture.Pixels.assign(row_bytes * height, std::byte(0));
  for (std::int64_t y = 0; y < height; ++y) {
    const std::int64_t stored = header.height < 0 ? y : height - 1 - y;  // usually from the bottom
    ReadBitmapRow(file.data() + header.pixel_offset + stored * stored_row, header.bits, grays,
                  std::span(picture.Pixels).subspan(y * row_bytes, row_bytes));
  }
  return picture;
}

void FlipRows(NativePicture& picture) {
  const std::size_t row = picture.RowBytes();
  for (int top = 0, bottom = picture.Rows - 1; top < bottom; ++top, --bottom) {
    std::swap_ranges(&picture.Pixels[top * row], &picture.Pixels[top * row] + row,
                     &picture.Pixels[bottom * row]);
  }
}

void CropImage(NativePicture& picture, const TRect& rect) {
  int left = std::clamp(rect.Left, 0, picture.Columns);
  if (picture.BitsAllocated == 1) left -= left % 8;
  const int right = std::clamp(rect.Right, left, picture.Columns);
  const int top = std::clamp(rect.Top, 0, picture.Rows);
  const int bottom = std::clamp(rect.Bottom, top, picture.Rows);
  if (right - left < kSmallestSide || bottom - top < kSmallestSide) return;

  const std::size_t old_row = picture.RowBytes();
  const std::size_t offset =
      std::size_t(left) * picture.SamplesPerPixel * picture.BitsAllocated / 8;
  picture.Columns = right - left;
  picture.Rows = bottom - top;
  const std::size_t new_row = picture.RowBytes();
  for (int y = 0; y < picture.Rows; ++y) {
    std::memmove(&picture.Pixels[y * new_row], &picture.Pixels[(top + y) * old_row + offset],
                 new_row);
  }
  picture.Pixels.resize(new_row * picture.Rows);
}

TRect FindContent(const NativePicture& picture, int white) {
  const bool is_bitmap = picture.BitsAllocated == 1;  // looked at in bytes of eight pixels
  if (white == 0) white = static_cast<int>(std::lrint(std::ldexp(0.9, picture.HighBit + 1)));
  if (is_bitmap) white = 255;
  const int columns = is_bitmap ? picture.Columns / 8 : picture.Columns;
  const int needed = is_bitmap ? 1 : 4;
  const std::size_t step = is_bitmap ? 1 : picture.SamplesPerPixel * picture.BitsAllocated / 8;
  const std::size_t row = picture.RowBytes();
  const auto is_light = [&](int x, int y) {
    const std::byte* pixel = &picture.Pixels[y * row + x * step];
    int value = std::to_integer<int>(pixel[0]);
    if (picture.BitsAllocated > 8) value |= std::to_integer<int>(pixel[1]) << 8;
    return value >= white;
  };

  const int rows = picture.Rows;
  TRect content{0, 0, columns, rows};
  content.Top = FirstLineWithContent(rows, columns, needed,
                                     [&](int line, int i) { return is_light(i, line); });
  content.Bottom -= FirstLineWithContent(rows - content.Top, columns, needed, [&](int line, int i) {
    return is_light(columns - 1 - i, rows - 1 - line);
  });
  const int height = content.Height();
  content.Left = FirstLineWithContent(
      columns, height, needed, [&](int line, int i) { return is_light(line, content.Top + i); });
  content.Right -= FirstLineWithContent(
      columns - content.Left, height, needed,
      [&](int line, int i) { return is_light(columns - 1 - line, content.Bottom - 1 - i); });
  if (is_bitmap) content.Left *= 8, content.Right *= 8;
  return content;
}

}  // namespace station
