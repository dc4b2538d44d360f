#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include "platform/picture_formats.h"

namespace station {
namespace {

constexpr std::size_t kFileHeader = 14;
constexpr std::uint32_t kUncompressed = 0, kColorMasks = 3;

template <class T>
T ReadAt(std::span<const std::byte> file, std::size_t offset) {
  T value;
  if (offset > file.size() || sizeof value > file.size() - offset) {
    throw EInvalidPicture("Invalid Windows Bitmap");
  }
  std::memcpy(&value, file.data() + offset, sizeof value);
  return value;
}

// What a bitmap file says of itself.
struct Header {
  std::uint32_t pixels, size, compression, colors;
  std::uint16_t bits;
  std::int32_t width, height, pixels_per_meter_x, pixels_per_meter_y;
};

Header ReadHeader(std::span<const std::byte> file) {
  const Header header{.pixels = ReadAt<std::uint32_t>(file, 10),
                      .size = ReadAt<std::uint32_t>(file, 14),
                      .compression = ReadAt<std::uint32_t>(file, 30),
                      .colors = ReadAt<std::uint32_t>(file, 46),
                      .bits = ReadAt<std::uint16_t>(file, 28),
                      .width = ReadAt<std::int32_t>(file, 18),
                      .height = ReadAt<std::int32_t>(file, 22),
                      .pixels_per_meter_x = ReadAt<std::int32_t>(file, 38),
                      .pixels_per_meter_y = ReadAt<std::int32_t>(file, 42)};
  if (FindPictureFileFormat(file) != PictureFileFormat::Bmp || header.size < 40) {
    throw EInvalidPicture("Invalid Windows Bitmap");
  }
  const bool has_masks = header.compression == kColorMasks && header.bits >= 16;
  if (header.compression != kUncompressed && !has_masks) {
    throw EInvalidPicture("Cannot read compressed Windows Bitmaps");
  }
  return header;
}

// All entries that a pixel can select; the file may have fewer.
std::vector<std::byte> ReadPalette(std::span<const std::byte> file, const Header& header) {
  const std::size_t possible = std::size_t{1} << header.bits;
  const std::size_t stored =
      header.colors ? std::min<std::size_t>(header.colors, possible) : possible;
  std::vector<std::byte> palette(possible * 3);
  for (std::size_t i = 0; i < stored; ++i) {
    const std::size_t entry = kFileHeader + header.size + 4 * i;
    if (entry + 4 > header.pixels) break;
    for (std::size_t k = 0; k < 3; ++k) palette[3 * i + k] = ReadAt<std::byte>(file, entry + k);
  }
  return palette;
}

// Where blue, green and red lie in the words of pixels that are no plain bytes.
using ColorMasks = std::array<std::uint32_t, 3>;

ColorMasks ReadMasks(std::span<const std::byte> file, const Header& header) {
  if (header.compression == kColorMasks) {
    const std::size_t masks = kFileHeader + 40;  // red first
    return {ReadAt<std::uint32_t>(file, masks + 8), ReadAt<std::uint32_t>(file, masks + 4),
            ReadAt<std::uint32_t>(file, masks)};
  }
  if (header.bits == 16) return {0x1F, 0x3E0, 0x7C00};
  return {0xFF, 0xFF00, 0xFF0000};
}

std::byte Extract(std::uint32_t word, std::uint32_t mask) {
  if (mask == 0) return std::byte{0};
  const int shift = std::countr_zero(mask);
  return std::byte((std::uint64_t{(word & mask) >> shift} * 255 + (mask >> shift) / 2) /
                   (mask >> shift));
}

void ReadRow(const std::byte* stored, int bits, const ColorMasks& masks, std::span<std::byte> row) {
  if (bits == 24) {
    std::copy_n(stored, row.size(), row.begin());
  } else if (bits <= 8) {
    for (std::size_t i = 0; i < row.size(); ++i) {  // the first pixel in the highest bits
      const std::size_t bit = i * bits;
      row[i] = (stored[bit / 8] >> (8 - bits - bit % 8)) & std::byte((1 << bits) - 1);
    }
  } else {
    for (std::size_t i = 0; i < row.size(); ++i) {
      std::uint32_t word = 0;
      std::memcpy(&word, stored + i / 3 * bits / 8, bits / 8);
      row[i] = Extract(word, masks[i % 3]);
    }
  }
}

}  // namespace

IndexedBitmap DecodeBitmap(std::span<const std::byte> file) {
  const Header header = ReadHeader(file);
  constexpr int kDepths[] = {1, 4, 8, 16, 24, 32};
  const std::int64_t width = header.width, height = std::abs(std::int64_t{header.height});
  const std::int64_t stored_row = (width * header.bits + 31) / 32 * 4;
  if (std::ranges::count(kDepths, header.bits) == 0 || width < 1 || height < 1 ||
      header.pixels > file.size() ||
      stored_row > static_cast<std::int64_t>(file.size() - header.pixels) / height) {
    throw EInvalidPicture("Invalid Windows Bitmap");
  }
  IndexedBitmap bitmap{.BitsPerPixel = header.bits, .Palette = {}, .Picture = {}};
  if (header.bits <= 8) bitmap.Palette = ReadPalette(file, header);
  const ColorMasks masks = header.bits > 8 ? ReadMasks(file, header) : ColorMasks{};
  DecodedPicture& picture = bitmap.Picture;
  picture = MakePicture(width, height, header.bits <= 8 ? 1 : 3);
  if (header.pixels_per_meter_x > 0 && header.pixels_per_meter_y > 0) {
    picture.DpiX = header.pixels_per_meter_x * kInch;
    picture.DpiY = header.pixels_per_meter_y * kInch;
  }
  const std::size_t row = picture.Pixels.size() / height;
  for (std::int64_t y = 0; y < height; ++y) {
    const std::int64_t stored = header.height < 0 ? y : height - 1 - y;  // usually from the bottom
    ReadRow(file.data() + header.pixels + stored * stored_row, header.bits, masks,
            std::span(picture.Pixels).subspan(y * row, row));
  }
  return bitmap;
}

}  // namespace station
