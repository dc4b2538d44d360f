#include "platform/picture.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "platform/picture_formats.h"

namespace station {
namespace {

using namespace std::string_view_literals;

constexpr std::pair<std::string_view, PictureFileFormat> kBeginnings[] = {
    {"BM"sv, PictureFileFormat::Bmp},     {"\xFF\xD8"sv, PictureFileFormat::Jpeg},
    {"II*\0"sv, PictureFileFormat::Tiff}, {"MM\0*"sv, PictureFileFormat::Tiff},
    {"II+\0"sv, PictureFileFormat::Tiff},  // those that may exceed 4 GB
    {"MM\0+"sv, PictureFileFormat::Tiff}, {"\x89PNG\r\n\x1A\n"sv, PictureFileFormat::Png},
    {"GIF"sv, PictureFileFormat::Gif},
};

DecodedPicture ShowColors(IndexedBitmap bitmap) {
  if (bitmap.Palette.empty()) return std::move(bitmap.Picture);
  DecodedPicture picture = MakePicture(bitmap.Picture.Width, bitmap.Picture.Height);
  picture.DpiX = bitmap.Picture.DpiX;
  picture.DpiY = bitmap.Picture.DpiY;
  std::byte* to = picture.Pixels.data();
  for (const std::byte index : bitmap.Picture.Pixels) {
    to = std::copy_n(&bitmap.Palette[std::to_integer<std::size_t>(index) * 3], 3, to);
  }
  return picture;
}

}  // namespace

PictureFileFormat FindPictureFileFormat(std::span<const std::byte> file) {
  const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  for (const auto& [beginning, format] : kBeginnings) {
    if (text.starts_with(beginning)) return format;
  }
  return PictureFileFormat::Unknown;
}

DecodedPicture MakePicture(std::int64_t width, std::int64_t height, int samples) {
  // A film of 14 by 36 inches, scanned with 600 pixels an inch, is half as large.
  constexpr std::int64_t kMostPixels = 1 << 28;
  if (width < 1 || height < 1 || width > kMostPixels || height > kMostPixels / width) {
    throw EInvalidPicture("A picture of " + std::to_string(width) + " x " + std::to_string(height) +
                          " pixels");
  }
  DecodedPicture picture;
  picture.Width = static_cast<int>(width);
  picture.Height = static_cast<int>(height);
  picture.Samples = samples;
  picture.Pixels.resize(static_cast<std::size_t>(width * height * samples));
  return picture;
}

void TurnUpright(DecodedPicture& picture, int orientation) {
  if (orientation < 2 || orientation > 8) return;
  const PixelBuffer stored = std::move(picture.Pixels);
  const int samples = picture.Samples;
  std::ptrdiff_t right = samples, down = right * picture.Width;  // from pixel to pixel
  if (orientation >= 5) {
    std::swap(right, down);
    std::swap(picture.Width, picture.Height);
    std::swap(picture.DpiX, picture.DpiY);
  }
  const std::byte* first = stored.data();
  if (orientation / 2 % 2 == 1) {  // the stored picture begins on the right
    first += right * (picture.Width - 1);
    right = -right;
  }
  if (orientation == 3 || orientation == 4 || orientation >= 7) {  // or at the bottom
    first += down * (picture.Height - 1);
    down = -down;
  }
  picture.Pixels = PixelBuffer(stored.size());
  constexpr int kStrip = 64;  // as many stored rows as stay in the cache
  for (int left = 0; left < picture.Width; left += kStrip) {
    const int end = std::min(left + kStrip, picture.Width);
    for (int y = 0; y < picture.Height; ++y) {
      std::byte* to = &picture.Pixels[(std::size_t(y) * picture.Width + left) * samples];
      for (int x = left; x < end; ++x) {
        const std::byte* from = first + y * down + x * right;
        for (int i = 0; i < samples; ++i) *to++ = from[i];
      }
    }
  }
}

int CountPicturePages(std::span<const std::byte> file) {
  switch (FindPictureFileFormat(file)) {
    case PictureFileFormat::Tiff:
      return CountTiffPages(file);
    case PictureFileFormat::Unknown:
      throw EInvalidPicture("The file is no picture");
    default:
      return 1;
  }
}

DecodedPicture DecodePicture(std::span<const std::byte> file, int page) {
  if (page < 0 || page >= CountPicturePages(file)) {
    throw EInvalidPicture("The picture has no page " + std::to_string(page + 1));
  }
  switch (FindPictureFileFormat(file)) {
    case PictureFileFormat::Tiff:
      return DecodeTiff(file, page);
    case PictureFileFormat::Jpeg:
      return DecodeJpeg(file);
    case PictureFileFormat::Png:
      return DecodePng(file);
    case PictureFileFormat::Gif:
      return DecodeGif(file);
    default:
      return ShowColors(DecodeBitmap(file));
  }
}

}  // namespace station
