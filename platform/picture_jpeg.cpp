#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>

#include <jpeglib.h>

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

// Such files hold whole numbers only: 79 are 200 dots an inch, not 201.
double DotsAnInch(int a_centimeter) {
  constexpr double kInch = 2.54;
  for (const int usual : {72, 96, 100, 150, 200, 240, 300, 400, 600, 1200}) {
    if (std::abs(usual / kInch - a_centimeter) < 1) return usual;
  }
  return a_centimeter * kInch;
}

Description ReadDescription(std::string_view file) {
  constexpr std::string_view kScan = "\xFF\xDA"sv, kDensity = "JFIF\0"sv, kCamera = "Exif\0\0"sv;
  Description description;
  for (std::size_t at = 2; at + 18 <= file.size() && file[at] == '\xFF';) {
    const std::string_view segment = file.substr(at, 2 + Number(file, at + 2));
    if (segment.starts_with(kScan)) break;
    const std::string_view content = segment.substr(std::min<std::size_t>(4, segment.size()));
    if (content.starts_with(kDensity) && content.size() >= 12) {  // version, unit, two numbers
      const int unit = content[7], x = Number(content, 8), y = Number(content, 10);
      if (x && y && (unit == 1 || unit == 2)) {
        description.DpiX = unit == 1 ? x : DotsAnInch(x);
        description.DpiY = unit == 1 ? y : DotsAnInch(y);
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

// A file on its way through libjpeg, which reports an error by a call that must not return. The
// jump leads back to where the work began; between the two lie no C++ objects.
class Decoder {
 public:
  explicit Decoder(std::span<const std::byte> file) : file_(file) {
    info_.err = jpeg_std_error(&errors_);
    info_.client_data = this;
    errors_.error_exit = [](j_common_ptr info) {
      auto* decoder = static_cast<Decoder*>(info->client_data);
      info->err->format_message(info, decoder->error_);
      std::longjmp(decoder->jump_, 1);
    };
    // Cameras leave harmless bytes between the segments: a warning.
    errors_.output_message = [](j_common_ptr) {};
    jpeg_create_decompress(&info_);
  }
  Decoder(const Decoder&) = delete;
  ~Decoder() { jpeg_destroy_decompress(&info_); }

  const jpeg_decompress_struct& ReadHeader() {
    Do([this] {
      jpeg_mem_src(&info_, reinterpret_cast<const unsigned char*>(file_.data()), file_.size());
      jpeg_read_header(&info_, TRUE);
    });
    return info_;
  }
  void ReadPixels(J_COLOR_SPACE colors, PixelBuffer& target) {
    Do([this, colors, rows = reinterpret_cast<JSAMPROW>(target.data())] {
      info_.out_color_space = colors;
      jpeg_start_decompress(&info_);
      const std::size_t length = std::size_t{info_.output_width} * info_.output_components;
      while (info_.output_scanline < info_.output_height) {
        JSAMPROW row = rows + info_.output_scanline * length;
        jpeg_read_scanlines(&info_, &row, 1);
      }
      jpeg_finish_decompress(&info_);
    });
  }

 private:
  template <class Work>
  void Do(const Work& work) {
    if (setjmp(jump_)) throw EInvalidPicture(error_);
    work();
  }

  std::span<const std::byte> file_;
  jpeg_decompress_struct info_{};
  jpeg_error_mgr errors_{};
  std::jmp_buf jump_;
  char error_[JMSG_LENGTH_MAX] = "";
};

}  // namespace

int FindJpegOrientation(std::span<const std::byte> file) {
  return ReadDescription(TextOf(file)).Orientation;
}

DecodedPicture DecodeJpeg(std::span<const std::byte> file) {
  // What the shortest code can stand for: a block of 64 pixels in one bit.
  constexpr std::size_t kMostPixelsAByte = 2048;
  const std::string_view text = TextOf(file);
  Decoder decoder(file);
  const jpeg_decompress_struct& header = decoder.ReadHeader();
  if (!IsWhole(text)) throw EInvalidPicture("The end of the picture is missing");
  const std::size_t pixels = std::size_t{header.image_width} * header.image_height;
  if (pixels / kMostPixelsAByte > file.size()) {
    throw EInvalidPicture("A picture larger than its file can hold");
  }
  const J_COLOR_SPACE stored = header.jpeg_color_space;
  const bool is_gray = stored == JCS_GRAYSCALE;
  DecodedPicture picture = MakePicture(header.image_width, header.image_height, is_gray ? 1 : 3);
  if (stored == JCS_CMYK || stored == JCS_YCCK) {
    PixelBuffer inks(pixels * 4);
    decoder.ReadPixels(JCS_CMYK, inks);
    ConvertInks(inks, picture);
  } else {
    decoder.ReadPixels(is_gray ? JCS_GRAYSCALE : JCS_EXT_BGR, picture.Pixels);
  }
  const Description description = ReadDescription(text);
  picture.DpiX = description.DpiX;
  picture.DpiY = description.DpiY;
  TurnUpright(picture, description.Orientation);
  return picture;
}

}  // namespace station
