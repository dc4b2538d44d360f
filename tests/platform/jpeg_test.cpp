/*
 * Compresses computed bitmaps and decodes the result with the TurboJPEG library, then measures how
 * far the pixels have moved. The expected color is calculated again from each position, so no
 * second copy of the picture is needed. One test covers sizes and formats, the other the sharpness
 * of color at quality 100.
 */
#include <gtest/gtest.h>
#include <turbojpeg.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "platform/jpeg_encoder.h"

namespace station {
namespace {

// Red, green and blue bytes, as any other program reads them.
std::vector<unsigned char> Decode(const std::vector<std::byte>& jpeg, int& width, int& height) {
  // The deleter releases the decoder on return, once the error text has been read from it.
  const std::unique_ptr<void, int (*)(tjhandle)> decoder(tjInitDecompress(), tjDestroy);
  auto* bytes = reinterpret_cast<const unsigned char*>(jpeg.data());
  int sampling = 0, space = 0;
  // The header comes first because its width and height set the size of the pixel buffer.
  tjDecompressHeader3(decoder.get(), bytes, jpeg.size(), &width, &height, &sampling, &space);
  std::vector<unsigned char> pixels(std::size_t(width) * height * 3);
  EXPECT_EQ(tjDecompress2(decoder.get(), bytes, jpeg.size(), pixels.data(), width, 0, height,
                          TJPF_RGB, 0),
            0)
      << tjGetErrorStr2(decoder.get());
  return pixels;
}

int Shade(int x, int y) {
  // The waves add up to at most 120 either way, so shades stay within 7 and 247 and fit a byte
  // without clipping.
  return static_cast<int>(127 + 80 * std::sin(x / 40.0) + 40 * std::cos(y / 25.0));
}

// Sizes with one and with many bands, with and without pixels left over at the edges.
TEST(Jpeg, PicturesOfAnySizeComeBackAsTheyWere) {
  for (const auto& [width, height] :
       {std::pair{1, 1}, {17, 33}, {512, 512}, {1001, 1300}, {3000, 31}, {40, 5000}}) {
    for (const auto format : {Bitmap::Format::Gray, Bitmap::Format::Color}) {
      SCOPED_TRACE(std::to_string(width) + " x " + std::to_string(height));
      const bool is_gray = format == Bitmap::Format::Gray;
      Bitmap bitmap(width, height, format);
      for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x) {
          const int shade = Shade(x, y);
          if (is_gray) {
            bitmap.View().Row<std::uint8_t>(y)[x] = shade;
          } else {
            // Red takes bits 16 to 23, green 8 to 15 and blue the lowest eight, whereas the
            // decoder returns separate bytes with red first.
            bitmap.View().Row<std::uint32_t>(y)[x] = 0xFF000000u | shade << 16 | 100 << 8 | 50;
          }
        }
      }
      int decoded_width = 0, decoded_height = 0;
      const auto decoded = Decode(CompressJpeg(bitmap, 95), decoded_width, decoded_height);
      ASSERT_EQ(std::pair(decoded_width, decoded_height), std::pair(width, height));
      int worst = 0;
      for (int i = 0; i < width * height; ++i) {
        // Pixels are counted row by row: at width 17, i = 20 is column 3 of row 1.
        const int shade = Shade(i % width, i / width);
        worst = std::max({worst, std::abs(decoded[i * 3] - shade),
                          std::abs(decoded[i * 3 + 1] - (is_gray ? shade : 100)),
                          std::abs(decoded[i * 3 + 2] - (is_gray ? shade : 50))});
      }
      EXPECT_LE(worst, 12);
    }
  }
}

// Red beside blue, as thin lines of a colored map.
TEST(Jpeg, TheBestQualityKeepsEveryColoredPixel) {
  Bitmap bitmap(400, 400, Bitmap::Format::Color);
  for (int y = 0; y < 400; ++y) {
    for (int x = 0; x < 400; ++x) {
      bitmap.View().Row<std::uint32_t>(y)[x] = x % 2 ? 0xFFFF0000u : 0xFF0000FFu;
    }
  }
  int width = 0, height = 0;
  const auto decoded = Decode(CompressJpeg(bitmap, 100), width, height);
  // Odd columns are red, even ones blue. If neighbors shared one color sample, both would come
  // back as a mixture, far beyond the tolerance of 10.
  for (const int x : {100, 101, 399}) {
    EXPECT_NEAR(decoded[(333 * 400 + x) * 3], x % 2 * 255, 10);
  }
}

}  // namespace
}  // namespace station
