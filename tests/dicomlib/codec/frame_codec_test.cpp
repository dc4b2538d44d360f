/*
 * Drives whole frames through encode_frame and decode_frame and compares what comes back with the
 * source pixels. A test describes its pixels with native_format, lets encoded_format derive the
 * description of the compressed frame, and hands that description to decode, which sizes the
 * output by decoded_format. Other tests alter the description or use fixed streams, to pin down
 * what is read from the stream, what is read from the description, and which contradictions must
 * end in a CodecError.
 */
#include "dicomlib/codec/frame_codec.h"

#include <gtest/gtest.h>

#include "dicomlib/codec/jpeg.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Every photometric interpretation that does not start with MONO gets three samples. The high bit
// follows from the stored bits, so 12 stored bits give high bit 11. The syntax and the planar
// configuration keep their defaults, and tests that need others set them afterwards.
FrameFormat native_format(const std::string& photometric, int bits_allocated, int bits_stored,
                          std::uint16_t columns = 40, std::uint16_t rows = 30) {
  FrameFormat format;
  format.photometric = photometric;
  format.columns = columns;
  format.rows = rows;
  format.samples = photometric.starts_with("MONO") ? 1 : 3;
  format.bits_allocated = static_cast<std::uint16_t>(bits_allocated);
  format.bits_stored = static_cast<std::uint16_t>(bits_stored);
  format.high_bit = static_cast<std::uint16_t>(bits_stored - 1);
  return format;
}

Bytes decode(const Bytes& frame, const FrameFormat& stored,
             ColorOrder order = ColorOrder::kRedFirst) {
  // The filler 0xAA makes bytes that the decoder leaves unwritten show up as differences instead
  // of passing as black. The size comes from the decoded format, as a packed 4:2:2 frame is
  // smaller than the pixels it yields.
  Bytes output(decoded_format(stored).native_bytes(), 0xAA);
  decode_frame(frame, stored, order, output);
  return output;
}

// Widest difference between samples of two frames.
int distance(const Bytes& a, const Bytes& b, int sample_bytes) {
  EXPECT_EQ(a.size(), b.size());
  int most = 0;
  for (std::size_t i = 0; i < a.size(); i += sample_bytes) {
    // Both values start at zero because a one-byte sample fills only the low byte. A sample may
    // have one or two bytes; more would not fit into these variables.
    std::uint16_t x = 0, y = 0;
    std::memcpy(&x, &a[i], sample_bytes);
    std::memcpy(&y, &b[i], sample_bytes);
    most = std::max(most, std::abs(x - y));
  }
  return most;
}

TEST(FrameCodec, FramesSurviveEverySyntaxThatIsWritten) {
  // The photometric column is what encoded_format must report for the stored frame. Eight-bit RGB
  // becomes YBR unless color_as_ybr is off, and rounding in that conversion costs up to 2 even
  // where the coding itself is lossless. Sixteen-bit RGB stays RGB although the flag is on, so it
  // has to come back exactly.
  const struct {
    QuennicTransferSyntax syntax;
    FrameFormat native;
    std::string photometric;
    int most;  // difference between the frame and what comes back
    bool color_as_ybr = true;
  } cases[] = {
      {QUENNIC_SYNTAX_JPEG_BASELINE, native_format("MONOCHROME1", 8, 8), "MONOCHROME1", 10},
      {QUENNIC_SYNTAX_JPEG_BASELINE, native_format("RGB", 8, 8), "YBR_FULL_422", 10},
      {QUENNIC_SYNTAX_JPEG_EXTENDED, native_format("MONOCHROME2", 16, 16), "MONOCHROME2", 10},
      {QUENNIC_SYNTAX_JPEG_LOSSLESS, native_format("MONOCHROME2", 16, 12), "MONOCHROME2", 0},
      {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, native_format("RGB", 8, 8), "YBR_FULL", 2},
      {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, native_format("RGB", 8, 8), "RGB", 0, false},
      {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, native_format("RGB", 16, 16), "RGB", 0},
      {QUENNIC_SYNTAX_RLE, native_format("MONOCHROME2", 16, 16), "MONOCHROME2", 0},
      {QUENNIC_SYNTAX_RLE, native_format("RGB", 8, 8), "YBR_FULL", 2},
      {QUENNIC_SYNTAX_RLE, native_format("RGB", 8, 8), "RGB", 0, false},
      {QUENNIC_SYNTAX_JPEG_2000_LOSSLESS, native_format("MONOCHROME2", 16, 12), "MONOCHROME2", 0},
      {QUENNIC_SYNTAX_JPEG_2000_LOSSLESS, native_format("RGB", 8, 8), "YBR_RCT", 0},
      {QUENNIC_SYNTAX_JPEG_2000, native_format("RGB", 8, 8), "YBR_ICT", 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(NameOf(c.syntax) + " " + c.native.photometric);
    Encoding encoding;
    encoding.syntax = c.syntax;
    encoding.color_as_ybr = c.color_as_ybr;
    const int bytes = c.native.bits_allocated / 8;
    // Extended JPEG holds 12 bits at most, so the picture is limited to values that fit although
    // its format declares 16 stored bits.
    const int bits = c.syntax == QUENNIC_SYNTAX_JPEG_EXTENDED ? 12 : c.native.bits_stored;
    const Bytes pixels = picture(
        {c.native.columns, c.native.rows, c.native.samples, static_cast<std::uint32_t>(bytes)},
        bits);
    const Bytes frame = encode_frame(pixels, c.native, ColorOrder::kRedFirst, encoding);
    const FrameFormat stored = encoded_format(c.native, encoding);
    EXPECT_EQ(stored.photometric, c.photometric);
    EXPECT_LE(distance(decode(frame, stored), pixels, bytes), c.most);

    // The rest is about the order of red and blue, which a gray frame does not have.
    if (c.native.samples == 1) continue;
    Bytes swapped(pixels.size());
    SwapRedAndBlue(pixels, bytes, swapped.data());
    EXPECT_LE(distance(decode(frame, stored, ColorOrder::kBlueFirst), swapped, bytes), c.most);
    // Encoding the swapped pixels as blue first must give the same bytes, since the order
    // describes only the caller's buffer and never the stream.
    EXPECT_EQ(encode_frame(swapped, c.native, ColorOrder::kBlueFirst, encoding), frame);
  }
}

TEST(FrameCodec, NativeColorOfEveryForm) {
  const auto format = [](const std::string& photometric, int planar) {
    // Two pixels in one row are the smallest frame that can share chrominance and that tells
    // planes from interleaved pixels.
    FrameFormat format = native_format(photometric, 8, 8, 2, 1);
    format.planar_configuration = static_cast<std::uint16_t>(planar);
    return format;
  };
  // All results are blue first. In planar form the reds 10, 40 come before the greens and blues;
  // in YBR, 76, 85, 255 is red and returns as 0, 0, 254, while 9 with neutral chrominance is the
  // gray 9. The partial-range name changes nothing: 16 and 235 come back as they are. The packed
  // forms need four bytes for two pixels instead of six.
  const struct {
    FrameFormat stored;
    Bytes frame, blue_first;
  } cases[] = {
      {format("RGB", 0), {10, 20, 30, 40, 50, 60}, {30, 20, 10, 60, 50, 40}},
      {format("RGB", 1), {10, 40, 20, 50, 30, 60}, {30, 20, 10, 60, 50, 40}},
      {format("YBR_FULL", 0), {76, 85, 255, 9, 128, 128}, {0, 0, 254, 9, 9, 9}},
      {format("YBR_FULL", 1), {76, 9, 85, 128, 255, 128}, {0, 0, 254, 9, 9, 9}},
      {format("YBR_FULL_422", 0), {76, 76, 85, 255}, {0, 0, 254, 0, 0, 254}},
      {format("YBR_PARTIAL_422", 0), {16, 235, 128, 128}, {16, 16, 16, 235, 235, 235}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(decode(c.frame, c.stored, ColorOrder::kBlueFirst), c.blue_first)
        << c.stored.photometric << " " << c.stored.planar_configuration;
    // A frame that lacks a single byte is refused rather than filled up.
    EXPECT_THROW(decode(Bytes(c.frame.begin(), c.frame.end() - 1), c.stored), CodecError);
  }
}

TEST(FrameCodec, TheStreamTellsHowItIsCoded) {
  const FrameFormat native = native_format("MONOCHROME2", 8, 8);
  const Bytes pixels = picture({40, 30, 1, 1}, 8);
  const auto encoded_as = [&](QuennicTransferSyntax syntax) {
    Encoding encoding;
    encoding.syntax = syntax;
    return encode_frame(pixels, native, ColorOrder::kRedFirst, encoding);
  };
  FrameFormat stored = native;
  // The description names the lossless syntax while the stream is baseline, and below the other
  // way round. Both must decode, so the choice of decoder has to rest on the stream's own headers.
  // The lossless stream must even match exactly.
  stored.syntax = QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER;
  EXPECT_LE(distance(decode(encoded_as(QUENNIC_SYNTAX_JPEG_BASELINE), stored), pixels, 1), 10);
  stored.syntax = QUENNIC_SYNTAX_JPEG_BASELINE;
  EXPECT_EQ(decode(encoded_as(QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER), stored), pixels);
}

// Ultrasound devices call their pictures so by habit.
TEST(FrameCodec, WholePixelsThatAreCalledPackedAreRgb) {
  const FrameFormat native = native_format("RGB", 8, 8);
  const Bytes pixels = picture({40, 30, 3, 1}, 8);
  for (QuennicTransferSyntax syntax :
       {QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, QUENNIC_SYNTAX_RLE}) {
    Encoding encoding;
    encoding.syntax = syntax;
    // Keeps RGB in the stream, so that the photometric interpretation set below is the only thing
    // that speaks of YBR.
    encoding.color_as_ybr = false;
    FrameFormat stored = encoded_format(native, encoding);
    // The frame still has three full samples for each pixel. If the decoder believed this name, it
    // would convert colors that are RGB already, and the exact comparison would fail.
    stored.photometric = "YBR_FULL_422";
    const Bytes frame = encode_frame(pixels, native, ColorOrder::kRedFirst, encoding);
    EXPECT_EQ(decode(frame, stored), pixels) << NameOf(syntax);
  }
}

// As CharLS 2.4 and OpenJPH 0.9 write them.
constexpr std::string_view kSevenBitJpegLs =
    "ffd8fff7000b070010001001011100ffda0008010100000000b30ce019669ecb6e91224ca888231802005988"
    "c0600000579b84008408426009c6001320d118301319001200008021831512492480002046801501b4e61b12"
    "50928a1c3c04a9144453bcd38824c42e2c0004ae011426a635e5e48441006965579c620542a39b000001b2ae"
    "647938a3e20c52000003945180e588b112447ce0095800001d251faea400020624398e000000fdb4899c07b0"
    "a19461d0d80592000406f74dc5140c70a738691163ecd86b1831b1d280ad2ea6d8a44ce2e0a0333b251022ec"
    "9db45d58ffd9";
constexpr std::string_view kHighThroughputJpeg2000 =
    "ff4fff51002940000000000c0000000a00000000000000000000000c0000000a000000000000000000010701"
    "01ff500008000200000003ff52000c00020001000204044001ff5c000a2050585858505058ff64001600014f"
    "70656e4a50482056657220302e392e302eff90000a00000000005e0001ff93c01680ff37f797e8ae35a20010"
    "2dd041bd9800c009a004b002504aee808b7400fb023a1400c6808f7400c01590056c0098008060e7dc00c474"
    "700278001e420821fcf002b937d6005800fef200205500ffd9";

// Two digits make one byte, so "ff" gives 255. The text must have an even length, or its last
// digit becomes a byte of its own, and std::stoi throws where a pair does not start with a
// hexadecimal digit.
Bytes bytes_of(std::string_view hexadecimal) {
  Bytes bytes;
  for (std::size_t i = 0; i < hexadecimal.size(); i += 2)
    bytes.push_back(
        static_cast<std::uint8_t>(std::stoi(std::string(hexadecimal.substr(i, 2)), nullptr, 16)));
  return bytes;
}

TEST(FrameCodec, ReadsWhatOtherEncodersWrite) {
  FrameFormat stored = native_format("MONOCHROME2", 8, 7, 16, 16);
  stored.syntax = QUENNIC_SYNTAX_JPEG_LS_LOSSLESS;
  Bytes expected;
  // The remainder by 128 keeps the values within the 7 stored bits. At x = 3, y = 2 the sum is 9 +
  // 12 + 6 = 27; at x = y = 15 it is 901, which leaves 5.
  for (int y = 0; y < 16; ++y)
    for (int x = 0; x < 16; ++x)
      expected.push_back(static_cast<std::uint8_t>((x * x + 3 * y * y + x * y % 7) % 128));
  EXPECT_EQ(decode(bytes_of(kSevenBitJpegLs), stored), expected);

  stored = native_format("MONOCHROME2", 8, 8, 12, 10);
  stored.syntax = QUENNIC_SYNTAX_HTJ2K_LOSSLESS;
  expected.clear();
  // The cast lets large sums wrap around: the last pixel is 17 * 11 + 9 * 9 = 268 and is expected
  // as 12.
  for (int y = 0; y < 10; ++y)
    for (int x = 0; x < 12; ++x) expected.push_back(static_cast<std::uint8_t>(17 * x + 9 * y));
  EXPECT_EQ(decode(bytes_of(kHighThroughputJpeg2000), stored), expected);
}

TEST(FrameCodec, SubsampledLosslessJpegIsYbr) {
  // Two pixels that share their chrominance; only Cr differs from the middle, by 100.
  Bytes frame = {0xFF, 0xD8, 0xFF, 0xC3, 0, 17,   8,          0,          1,    0,    2, 3,  1,
                 0x21, 0,    2,    0x11, 0, 3,    0x11,       0,          0xFF, 0xC4, 0, 21, 0,
                 1,    1,    0,    0,    0, 0,    0,          0,          0,    0,    0, 0,  0,
                 0,    0,    0,    0,    7, 0xFF, 0xDA,       0,          12,   3,    1, 0,  2,
                 0,    3,    0,    1,    0, 0,    0b00010110, 0b01001111, 0xFF, 0xD9};
  FrameFormat stored = native_format("YBR_FULL", 8, 8, 2, 1);
  stored.syntax = QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER;
  // The scan starts with three codes 0, so both Y and Cb equal the prediction 128. Then the code
  // 10 announces seven bits, 1100100, which add 100 to Cr and make it 228. Red is 128 + 140.2 and
  // is cut to 255, green is 128 - 71.4 = 57 after rounding, and blue stays 128. The last four ones
  // are padding.
  EXPECT_EQ(decode(frame, stored), (Bytes{255, 57, 128, 255, 57, 128}));

  // With more bits, DCMTK's decoder would look up colors behind the end of its tables.
  frame[6] = 15;
  // Byte 6 is the precision in the frame header. The allocated bits have to grow with it, or the
  // frame could be refused merely because 15 bits do not fit into 8.
  stored.bits_allocated = 16;
  EXPECT_THROW(decode(frame, stored), CodecError);
}

TEST(FrameCodec, RefusesFramesThatDifferFromTheirDescription) {
  const FrameFormat native = native_format("RGB", 8, 8);
  for (QuennicTransferSyntax syntax :
       {QUENNIC_SYNTAX_JPEG_BASELINE, QUENNIC_SYNTAX_JPEG_LOSSLESS_FIRST_ORDER, QUENNIC_SYNTAX_RLE,
        QUENNIC_SYNTAX_JPEG_2000_LOSSLESS}) {
    SCOPED_TRACE(NameOf(syntax));
    Encoding encoding;
    encoding.syntax = syntax;
    const Bytes frame =
        encode_frame(picture({40, 30, 3, 1}, 8), native, ColorOrder::kRedFirst, encoding);
    FrameFormat stored = encoded_format(native, encoding);
    // The true description must pass first, so that each refusal below can be put down to the one
    // field that was changed.
    EXPECT_NO_THROW(decode(frame, stored));
    FrameFormat gray = stored;
    // A monochrome name with three samples contradicts itself; with one sample it is consistent
    // but no longer matches the three components of the frame.
    gray.photometric = "MONOCHROME2";
    EXPECT_THROW(decode(frame, gray), CodecError);
    gray.samples = 1;
    EXPECT_THROW(decode(frame, gray), CodecError);
    if (syntax == QUENNIC_SYNTAX_RLE) continue;  // its frames do not tell their size
    FrameFormat wide = stored;
    wide.bits_allocated = 32;
    EXPECT_THROW(decode(frame, wide), CodecError);
    stored.rows = 20;
    EXPECT_THROW(decode(frame, stored), CodecError);
  }
}

TEST(FrameCodec, RefusesWhatASyntaxCannotHold) {
  // The refusal has to come from encoded_format, before any pixels are involved. Baseline needs
  // all 8 bits in use, extended takes no color here, and 12 allocated bits are not whole bytes.
  // JPEG-LS is refused although the same format suits lossless JPEG above, since it is only read
  // and not written. Native pixels must not be YBR already, even where the encoder itself would
  // produce YBR.
  const struct {
    QuennicTransferSyntax syntax;
    FrameFormat native;
  } cases[] = {
      {QUENNIC_SYNTAX_JPEG_BASELINE, native_format("MONOCHROME2", 8, 7)},
      {QUENNIC_SYNTAX_JPEG_BASELINE, native_format("MONOCHROME2", 16, 12)},
      {QUENNIC_SYNTAX_JPEG_EXTENDED, native_format("RGB", 8, 8)},
      {QUENNIC_SYNTAX_JPEG_LOSSLESS, native_format("MONOCHROME2", 12, 12)},
      {QUENNIC_SYNTAX_JPEG_LS_LOSSLESS, native_format("MONOCHROME2", 16, 12)},
      {QuennicTransferSyntax(7), native_format("MONOCHROME2", 8, 8)},
      {QUENNIC_SYNTAX_RLE, native_format("YBR_FULL", 8, 8)},
  };
  for (const auto& c : cases) {
    Encoding encoding;
    encoding.syntax = c.syntax;
    EXPECT_THROW(encoded_format(c.native, encoding), CodecError) << NameOf(c.syntax);
  }
}

}  // namespace
}  // namespace quennic
