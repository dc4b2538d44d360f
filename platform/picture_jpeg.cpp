#include <turbojpeg.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/picture_formats.h"

namespace station {
namespace {

using namespace std::string_view_literals;

int Number(std::string_view bytes, std::size_t at) {
  return static_cast<unsigned char>(bytes[at]) << 8 | static_cast<unsigned char>(bytes[at + 1]);
}

// What the segments before the picture say of it.
struct Description {
  double DpiX = 0;
  double DpiY = 0;
  int Orientation = 1;
};

// Cameras describe their pictures in the directory of a small TIFF file.
int ReadOrientation(std::string_view tiff) {
  const bool low_first = tiff.starts_with("II");
  const auto number = [&](std::size_t at, std::size_t length) {
    std::uint32_t value = 0;
    for (std::size_t i = 0; i < length && at + length <= tiff.size(); ++i) {
      value = value << 8 | static_cast<unsigned char>(tiff[at + (low_first ? length - 1 - i : i)]);
    }
    return value;
  };
  constexpr std::size_t kEntry = 12;
  const std::size_t directory = number(4, 4), count = number(directory, 2);
  for (std::size_t i = 0; i < count; ++i) {
    const std::size_t entry = directory + 2 + i * kEntry;
    if (number(entry, 2) == 0x0112) return static_cast<int>(number(entry + 8, 2));
  }
  return 1;
}

Description ReadDescription(std::string_view file) {
  constexpr std::string_view kScan = "\xFF\xDA"sv, kDensity = "JFIF\0"sv, kCamera = "Exif\0\0"sv;
  Description description;
  for (std::size_t at = 2; at + 18 <= file.size() && file[at] == '\xFF';) {
    const std::string_view segment = file.substr(at, 2 + Number(file, at + 2));
    if (segment.starts_with(kScan)) break;
    const std::string_view content = segment.substr(std::min<std::size_t>(4, segment.size()));
    if (content.starts_with(kDensity) && content.size() >= 12) {  // version, unit, two numbers
      const double unit = content[7] == 1 ? 1 : content[7] == 2 ? 2.54 : 0;
      if (Number(content, 8) && Number(content, 10)) {
        description.DpiX = Number(content, 8) * unit;
        description.DpiY = Number(content, 10) * unit;
      }
    } else if (content.starts_with(kCamera)) {
      description.Orientation = ReadOrientation(content.substr(kCamera.size()));
    }
    at += segment.size();
  }
  return description;
}

// The library fills up a picture whose end is missing, as if nothing had happened. What follows the
// end is no part of the picture: telephones put a short video there.
bool IsWhole(std::string_view file) {
  for (std::size_t at = file.find('\xFF', 2); at < file.size() - 1; at = file.find('\xFF', at)) {
    const auto marker = static_cast<unsigned char>(file[at + 1]);
    if (marker == 0xD9) return true;
    const bool is_within_scan = marker < 0xC0 || (marker >= 0xD0 && marker <= 0xD7);
    if (is_within_scan || marker == 0xFF) {
      ++at;
    } else if (at + 4 <= file.size()) {
      at += 2 + Number(file, at + 2);
    } else {
      break;
    }
  }
  return false;
}

// Files with four inks hold how much light each leaves.
void ConvertInks(const PixelBuffer& inks, DecodedPicture& picture) {
  for (std::size_t i = 0; i < picture.Pixels.size(); ++i) {
    const std::byte* pixel = &inks[i / 3 * 4];  // cyan, magenta, yellow, black
    picture.Pixels[i] =
        std::byte(std::to_integer<int>(pixel[2 - i % 3]) * std::to_integer<int>(pixel[3]) / 255);
  }
}

std::string_view TextOf(std::span<const std::byte> file) {
  return {reinterpret_cast<const char*>(file.data()), file.size()};
}

}  // namespace

int FindJpegOrientation(std::span<const std::byte> file) {
  return ReadDescription(TextOf(file)).Orientation;
}

DecodedPicture DecodeJpeg(std::span<const std::byte> file) {
  // What the shortest code can stand for: a block of 64 pixels in one bit.
  constexpr std::size_t kMostPixelsAByte = 2048;
  const std::unique_ptr<void, int (*)(tjhandle)> decoder(tjInitDecompress(), tjDestroy);
  const auto* bytes = reinterpret_cast<const unsigned char*>(file.data());
  const std::string_view text = TextOf(file);
  int width = 0, height = 0, sampling = 0, colors = 0;
  if (tjDecompressHeader3(decoder.get(), bytes, file.size(), &width, &height, &sampling, &colors)) {
    throw EInvalidPicture(tjGetErrorStr2(decoder.get()));
  }
  if (!IsWhole(text)) throw EInvalidPicture("The end of the picture is missing");
  if (std::size_t(width) * height / kMostPixelsAByte > file.size()) {
    throw EInvalidPicture("A picture larger than its file can hold");
  }
  const bool has_inks = colors == TJCS_CMYK || colors == TJCS_YCCK;
  DecodedPicture picture = MakePicture(width, height, colors == TJCS_GRAY ? 1 : 3);
  PixelBuffer inks(has_inks ? std::size_t(width) * height * 4 : 0);
  const int format = has_inks ? TJPF_CMYK : colors == TJCS_GRAY ? TJPF_GRAY : TJPF_BGR;
  auto* target = reinterpret_cast<unsigned char*>(has_inks ? inks.data() : picture.Pixels.data());
  // Cameras leave harmless bytes between the segments: a warning.
  if (tjDecompress2(decoder.get(), bytes, file.size(), target, width, 0, height, format, 0) &&
      tjGetErrorCode(decoder.get()) != TJERR_WARNING) {
    throw EInvalidPicture(tjGetErrorStr2(decoder.get()));
  }
  if (has_inks) ConvertInks(inks, picture);
  const Description description = ReadDescription(text);
  picture.DpiX = description.DpiX;
  picture.DpiY = description.DpiY;
  TurnUpright(picture, description.Orientation);
  return picture;
}

}  // namespace station
