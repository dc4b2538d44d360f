/*
 * Encodes synthetic frames as lossy JPEG and checks that decoding brings them back within a small
 * error, in either color order and with 8 or 12 bits. The decoder gets the parsed headers beside
 * the stream itself, and one test lets the two disagree on purpose. Others cut the stream short,
 * decode bytes into wider samples, or compress a bitmap that is stored bottom row first.
 */
#include "dicomlib/codec/jpeg.h"

#include <gtest/gtest.h>

#include "dicomlib/codec/jpeg_headers.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes decode(const Bytes& stream, const FrameShape& shape,
             ColorOrder order = ColorOrder::kRedFirst) {
  Bytes output(shape.bytes(), 0xAA);
  DecodeLossyJpegFrame(stream, JpegHeaders(stream), shape, order, output);
  return output;
}

// Widest difference between two frames of one-byte samples.
int distance(const Bytes& a, const Bytes& b) {
  // Frames of unequal size count as 1000 apart, more than the 255 that two bytes can differ by, so
  // every tolerance in use fails.
  int most = a.size() == b.size() ? 0 : 1000;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
    most = std::max(most, std::abs(a[i] - b[i]));
  return most;
}

Bytes slope(const FrameShape& shape) {
  Bytes pixels(shape.bytes());
  // A gentle ramp loses little in compression. The highest value is 2 * 60 + 60 * 2 = 240 in the
  // last of 61 columns, so nothing wraps around.
  for (std::size_t i = 0; i < shape.pixels(); ++i)
    for (std::size_t s = 0; s < shape.samples; ++s)
      pixels[i * shape.samples + s] = static_cast<std::uint8_t>(s * 60 + i % shape.columns * 2);
  return pixels;
}

TEST(Jpeg, EightBitFramesComeBackInBothOrders) {
  for (const FrameShape& shape : {FrameShape{61, 43, 1, 1}, FrameShape{61, 43, 3, 1}}) {
    const Bytes pixels = slope(shape);
    const Bytes stream = EncodeLossyJpegFrame(pixels, shape, ColorOrder::kRedFirst, 100);
    EXPECT_LE(distance(decode(stream, shape), pixels), 3);
    if (shape.samples == 1) continue;
    Bytes swapped(pixels.size());
    SwapRedAndBlue(pixels, 1, swapped.data());
    EXPECT_LE(distance(decode(stream, shape, ColorOrder::kBlueFirst), swapped), 3);
    EXPECT_EQ(EncodeLossyJpegFrame(swapped, shape, ColorOrder::kBlueFirst, 100), stream);
  }
}

TEST(Jpeg, BytesGoIntoWiderSamples) {
  const FrameShape narrow{16, 16, 1, 1}, wide{16, 16, 1, 2};
  const Bytes stream = EncodeLossyJpegFrame(slope(narrow), narrow, ColorOrder::kRedFirst, 90);
  // The narrow decoding is the reference, so the loss from compression cancels out and the
  // comparison can be exact. WidenSamples needs the buffer at its final size beforehand.
  Bytes expected = decode(stream, narrow);
  expected.resize(wide.bytes());
  WidenSamples(expected);
  EXPECT_EQ(decode(stream, wide), expected);
}

TEST(Jpeg, TwelveBitsOrARefusal) {
  const FrameShape shape{32, 16, 1, 2};
  std::vector<std::uint16_t> samples(shape.pixels());
  // The 512 samples rise by 8 up to 4088, which uses nearly the whole 12-bit range without
  // wrapping.
  for (std::size_t i = 0; i < samples.size(); ++i)
    samples[i] = static_cast<std::uint16_t>(8 * i % 4096);
  const auto encode = [&] {
    Bytes pixels(shape.bytes());
    std::memcpy(pixels.data(), samples.data(), pixels.size());
    return EncodeLossyJpegFrame(pixels, shape, ColorOrder::kRedFirst, 100);
  };
  const Bytes decoded = decode(encode(), shape);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    std::uint16_t sample;
    std::memcpy(&sample, &decoded[2 * i], 2);
    ASSERT_NEAR(sample, samples[i], 4);
  }
  // The value is one more than 12 bits can hold. The lambda refers to the samples, so the next
  // call encodes the changed one and must refuse it rather than cut it off.
  samples[7] = 4096;
  EXPECT_THROW(encode(), CodecError);
}

TEST(Jpeg, ATruncatedStreamShowsWhatThereIs) {
  for (const FrameShape& shape : {FrameShape{64, 64, 3, 1}, FrameShape{64, 64, 1, 2}}) {
    const Bytes pixels = picture(shape, shape.sample_bytes == 1 ? 8 : 12);
    const Bytes stream = EncodeLossyJpegFrame(pixels, shape, ColorOrder::kRedFirst, 90);
    const Bytes whole = decode(stream, shape);
    // A quarter of the stream is missing, yet decoding must not throw. The first eight rows, one
    // row of blocks, have to match exactly, while the frames as a whole must differ, or the cut
    // would have had no effect.
    const Bytes half = decode(Bytes(stream.begin(), stream.end() - stream.size() / 4), shape);
    const std::size_t rows = 8 * shape.row_bytes();
    EXPECT_TRUE(std::equal(whole.begin(), whole.begin() + rows, half.begin()));
    EXPECT_NE(whole, half);
  }
}

// Changes the size in the frame header.
Bytes with_rows(Bytes stream, std::uint8_t rows) {
  for (std::size_t i = 0; i + 6 < stream.size(); ++i) {
    // The mask accepts the markers 0xC0 to 0xC3. Behind the marker come two bytes of length, one
    // of precision and two of height, so byte 6 is the low half of the height.
    if (stream[i] != 0xFF || (stream[i + 1] & 0xFC) != 0xC0) continue;
    stream[i + 6] = rows;
    return stream;
  }
  return {};
}

TEST(Jpeg, NeverWritesMoreThanTheFrame) {
  const FrameShape shape{16, 16, 1, 1};
  Bytes stream = EncodeLossyJpegFrame(slope(shape), shape, ColorOrder::kRedFirst, 90);
  // The headers are parsed before the height changes and still say 16 rows, while the stream now
  // claims 200. The output holds just 16, so the decoder must throw instead of writing on.
  const JpegHeaders headers(stream);
  stream = with_rows(stream, 200);
  Bytes output(shape.bytes());
  EXPECT_THROW(DecodeLossyJpegFrame(stream, headers, shape, ColorOrder::kRedFirst, output),
               CodecError);
}

TEST(Jpeg, BitmapsAreReadFromTheirTopRowDown) {
  constexpr std::uint32_t kColumns = 30, kRows = 20;  // rows of 90 bytes take 92
  Bytes bitmap(92 * kRows);
  // Pixels are stored as blue, green, red, so offset 0 is blue and offset 2 is red.
  for (std::uint32_t y = 0; y < kRows; ++y)  // bottom row first: blue below, red above
    for (std::uint32_t x = 0; x < kColumns; ++x) bitmap[92 * y + 3 * x + (y < 10 ? 0 : 2)] = 200;
  // The pointer goes to the last row in memory, which is the top of the picture; the encoder walks
  // back from there in steps of 92 bytes.
  const Bytes stream =
      CompressBitmapToJpegLossy8Bit(&bitmap[92 * (kRows - 1)], kColumns, kRows, 95);
  const Bytes pixels = decode(stream, {kColumns, kRows, 3, 1});
  const auto near = [&](std::size_t row, const Bytes& color) {
    // Byte 45 is column 15, the middle of the row. Rows 2 and 17 keep away from the edge between
    // the colors at row 10.
    const auto pixel = pixels.begin() + row * 3 * kColumns + 45;
    return distance(Bytes(pixel, pixel + 3), color) < 12;
  };
  EXPECT_TRUE(near(2, {200, 0, 0}));
  EXPECT_TRUE(near(17, {0, 0, 200}));
}

TEST(Jpeg, HugePicturesGrowTheirStream) {
  const FrameShape shape{1500, 1000, 3, 1};
  const Bytes stream = EncodeLossyJpegFrame(picture(shape, 8), shape, ColorOrder::kRedFirst, 100);
  // The raw frame has 4,500,000 bytes. The bound makes sure that the stream really is large, and
  // decoding it only has to succeed.
  EXPECT_GT(stream.size(), 600'000u);
  EXPECT_NO_THROW(decode(stream, shape));
}

}  // namespace
}  // namespace quennic
