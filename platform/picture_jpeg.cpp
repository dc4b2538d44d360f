#include <turbojpeg.h>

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

// The resolution stands in a segment before the picture: "JFIF", version, unit, two numbers.
void ReadDensity(std::string_view file, DecodedPicture& picture) {
  constexpr std::string_view kScan = "\xFF\xDA"sv;
  for (std::size_t at = 2; at + 18 <= file.size() && file[at] == '\xFF';) {
    const std::string_view segment = file.substr(at);
    if (segment.starts_with(kScan)) return;
    if (segment.substr(4).starts_with("JFIF\0"sv)) {
      const double unit = segment[11] == 1 ? 1 : segment[11] == 2 ? 2.54 : 0;
      if (Number(segment, 12) && Number(segment, 14)) {
        picture.DpiX = Number(segment, 12) * unit;
        picture.DpiY = Number(segment, 14) * unit;
      }
      return;
    }
    at += 2 + Number(segment, 2);
  }
}

// The library fills up a picture whose end is missing, as if nothing had happened. Within a scan
// neither marker can occur.
bool IsWhole(std::string_view file) {
  const std::size_t end = file.rfind("\xFF\xD9"sv);
  return end != std::string_view::npos && end > file.rfind("\xFF\xDA"sv);
}

// Files with four inks hold how much light each leaves.
void ConvertInks(const PixelBuffer& inks, DecodedPicture& picture) {
  for (std::size_t i = 0; i < picture.Pixels.size(); ++i) {
    const std::byte* pixel = &inks[i / 3 * 4];  // cyan, magenta, yellow, black
    picture.Pixels[i] =
        std::byte(std::to_integer<int>(pixel[2 - i % 3]) * std::to_integer<int>(pixel[3]) / 255);
  }
}

}  // namespace

DecodedPicture DecodeJpeg(std::span<const std::byte> file) {
  // What the shortest code can stand for: a block of 64 pixels in one bit.
  constexpr std::size_t kMostPixelsAByte = 2048;
  const std::unique_ptr<void, int (*)(tjhandle)> decoder(tjInitDecompress(), tjDestroy);
  const auto* bytes = reinterpret_cast<const unsigned char*>(file.data());
  const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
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
  ReadDensity(text, picture);
  return picture;
}

}  // namespace station
