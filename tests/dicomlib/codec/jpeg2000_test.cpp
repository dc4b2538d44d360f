/*
 * Encodes synthetic pictures as JPEG 2000 and decodes them again, exactly for lossless streams and
 * within size or error bounds for lossy and truncated ones. Each decoding first parses the stream
 * into a Jpeg2000Header, which can itself refuse it, and then fills a buffer of the size that the
 * expected shape gives. The number of threads is shared state outside these calls, so the test
 * that raises it also resets it.
 */
#include "dicomlib/codec/jpeg2000.h"

#include <gtest/gtest.h>

#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes decode(const Bytes& stream, const FrameShape& shape,
             ColorOrder order = ColorOrder::kRedFirst) {
  Bytes output(shape.bytes(), 0xAA);
  // The result tells whether a color transform was undone. The encoder applies one to three-sample
  // frames, so it must be true for exactly those.
  const bool transformed = DecodeJpeg2000Frame(Jpeg2000Header(stream), shape, order, output);
  EXPECT_EQ(transformed, shape.samples == 3);
  return output;
}

TEST(Jpeg2000, LosslessFramesComeBackBitForBit) {
  for (const FrameShape& shape :
       {FrameShape{1, 1, 1, 1}, FrameShape{3, 50, 1, 2}, FrameShape{61, 43, 3, 1},
        FrameShape{61, 43, 3, 2}, FrameShape{200, 150, 1, 2}}) {
    for (bool is_signed : {false, true}) {
      const Bytes pixels = picture(shape, 8 * shape.sample_bytes);
      // The leading 1 is the ratio and means lossless. The decoder is not told whether samples are
      // signed, so the bytes must return unchanged in both cases.
      const Bytes stream =
          EncodeJpeg2000Frame(pixels, shape, {1, 12, is_signed, ColorOrder::kRedFirst});
      EXPECT_EQ(decode(stream, shape), pixels) << shape.columns << " x " << shape.rows;
      if (shape.samples == 1) continue;
      Bytes swapped(pixels.size());
      SwapRedAndBlue(pixels, shape.sample_bytes, swapped.data());
      EXPECT_EQ(decode(stream, shape, ColorOrder::kBlueFirst), swapped);
      EXPECT_EQ(EncodeJpeg2000Frame(swapped, shape, {1, 12, is_signed, ColorOrder::kBlueFirst}),
                stream);
    }
  }
}

// Such patterns make the largest sums that the transformation can have.
TEST(Jpeg2000, PatternsOfPureColorsComeBackBitForBit) {
  const FrameShape shape{15, 20, 3, 1};
  Bytes pixels(shape.bytes());
  // Each color changes between 0 and 255 after every seven pixels, with the three colors out of
  // step: pixel 0 is 0, 0, 255 and pixel 1 is 0, 255, 255.
  for (std::size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = (i % 3 * shape.pixels() + i / 3) / 7 % 2 ? 255 : 0;
  EXPECT_EQ(decode(EncodeJpeg2000Frame(pixels, shape, {}), shape), pixels);
}

TEST(Jpeg2000, KeepsTheRatioOfLossyFrames) {
  const FrameShape shape{256, 256, 1, 2};
  const Bytes pixels = picture(shape, 12);
  for (int ratio : {5, 20}) {
    const Bytes stream = EncodeJpeg2000Frame(pixels, shape, {ratio, 12, false});
    // The frame has 131072 bytes, so ratio 5 allows 26214 + 200 bytes and demands at least 13107.
    // The 200 matter more at ratio 20, where 6553 bytes are the goal.
    EXPECT_LE(stream.size(), pixels.size() / ratio + 200);
    EXPECT_GE(stream.size(), pixels.size() / ratio / 2);
    decode(stream, shape);
  }
}

TEST(Jpeg2000, ATruncatedFrameShowsWhatThereIs) {
  const FrameShape shape{200, 200, 1, 2};
  const Bytes pixels = picture(shape, 12);
  Bytes stream = EncodeJpeg2000Frame(pixels, shape, {});
  stream.resize(stream.size() * 9 / 10);
  const Bytes decoded = decode(stream, shape);
  // Counts samples that are off by less than 200. Unwritten ones would hold 0xAAAA = 43690, far
  // from any 12-bit value, and so cannot count as close.
  std::size_t close = 0;
  for (std::size_t i = 0; i < pixels.size(); i += 2)
    close += std::abs((pixels[i] | pixels[i + 1] << 8) - (decoded[i] | decoded[i + 1] << 8)) < 200;
  EXPECT_GT(close, shape.pixels() * 9 / 10);
}

TEST(Jpeg2000, SeveralThreadsDecodeTheSame) {
  const FrameShape shape{300, 300, 1, 2};
  const Bytes pixels = picture(shape, 16);
  SetJpeg2000Threads(4);
  EXPECT_EQ(decode(EncodeJpeg2000Frame(pixels, shape, {}), shape), pixels);
  // Zero falls back to one thread, and it keeps the setting from leaking into other tests.
  SetJpeg2000Threads(0);
  EXPECT_EQ(Jpeg2000Threads(), 1);
}

TEST(Jpeg2000, RefusesWhatDoesNotFit) {
  const FrameShape shape{64, 64, 1, 2};
  const Bytes stream = EncodeJpeg2000Frame(picture(shape, 12), shape, {});
  // Four times the frame is enough for the largest shape tried below, whose three samples need
  // three times the bytes; first() must not reach past the end.
  Bytes output(4 * shape.bytes());
  const auto decode_as = [&](const Bytes& bytes, const FrameShape& as) {
    DecodeJpeg2000Frame(Jpeg2000Header(bytes), as, ColorOrder::kRedFirst,
                        std::span(output).first(as.bytes()));
  };
  EXPECT_NO_THROW(decode_as(stream, shape));
  EXPECT_THROW(decode_as(stream, {64, 32, 1, 2}), CodecError);
  EXPECT_THROW(decode_as(stream, {64, 64, 3, 2}), CodecError);
  EXPECT_THROW(decode_as(stream, {64, 64, 1, 1}), CodecError);
  EXPECT_THROW(decode_as({}, shape), CodecError);

  Bytes many_tiles = stream;  // tiles of one pixel
  // The tile width and height are big-endian numbers of four bytes at 24 and 28. Setting their low
  // bytes to 0, 1 asks for 64 * 64 = 4096 tiles, which the header must refuse before any decoding.
  many_tiles[24 + 2] = many_tiles[28 + 2] = 0;
  many_tiles[24 + 3] = many_tiles[28 + 3] = 1;
  EXPECT_THROW(Jpeg2000Header{many_tiles}, CodecError);
}

}  // namespace
}  // namespace quennic
