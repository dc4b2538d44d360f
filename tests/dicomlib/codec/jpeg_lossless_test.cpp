/*
 * Checks the lossless JPEG encoder and decoder against each other and against DCMTK as an
 * independent second opinion. Streams go both ways: DCMTK decodes what this encoder writes, and
 * this decoder reads DCMTK's streams with every predictor. What DCMTK does not produce on request,
 * such as the legacy dialect, restarts and damaged headers, is built byte by byte with stream_of,
 * whose fixed layout the later tests rely on.
 */
#include "dicomlib/codec/jpeg_lossless.h"

#include <gtest/gtest.h>

#include <memory>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmjpeg/djcparam.h"
#include "dcmtk/dcmjpeg/djdijg16.h"
#include "dcmtk/dcmjpeg/djdijg8.h"
#include "dcmtk/dcmjpeg/djeijg16.h"
#include "dcmtk/dcmjpeg/djeijg8.h"
#include "dicomlib/codec/jpeg_headers.h"
#include "tests/dicomlib/codec/pictures.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes decode(const Bytes& stream, const FrameShape& shape,
             LosslessJpegDialect dialect = LosslessJpegDialect::kStandard) {
  Bytes output(shape.bytes(), 0xAA);
  DecodeLosslessJpegFrame(JpegHeaders(stream), dialect, shape, output);
  return output;
}

const DJCodecParameter& parameters() {
  // One static object serves all encoders and decoders, because DCMTK's codecs keep a pointer to
  // their parameters and must not outlive them. EDC_never stops the decoder from converting
  // colors, which would spoil an exact comparison.
  static const DJCodecParameter parameters(ECC_lossyRGB, EDC_never, EUC_never, EPC_default);
  return parameters;
}

Bytes encode_with_dcmtk(const Bytes& pixels, const FrameShape& shape, int predictor,
                        int point_transform) {
  std::unique_ptr<DJEncoder> encoder;
  // DCMTK has separate classes for 8 and 16 bits, and their sample type must match the buffer that
  // is passed to encode.
  if (shape.sample_bytes == 1)
    encoder.reset(new DJCompressIJG8Bit(parameters(), EJM_lossless, predictor, point_transform));
  else
    encoder.reset(new DJCompressIJG16Bit(parameters(), EJM_lossless, predictor, point_transform));
  Uint8* stream = nullptr;
  Uint32 length = 0;
  const auto model = shape.samples == 1 ? EPI_Monochrome2 : EPI_RGB;
  const Uint16 columns = shape.columns, rows = shape.rows, samples = shape.samples;
  OFCondition result;
  if (shape.sample_bytes == 1) {
    result = encoder->encode(columns, rows, model, samples, const_cast<Uint8*>(pixels.data()),
                             stream, length);
  } else {
    // The 16-bit encoder reads whole words, so the bytes are copied into a vector of that type
    // instead of casting a byte pointer.
    std::vector<Uint16> words(pixels.size() / 2);
    std::memcpy(words.data(), pixels.data(), pixels.size());
    result = encoder->encode(columns, rows, model, samples, words.data(), stream, length);
  }
  EXPECT_TRUE(result.good()) << result.text();
  Bytes bytes(stream, stream + length);
  // DCMTK allocates the stream with new[] and leaves it to the caller, so it is freed once the
  // bytes are copied.
  delete[] stream;
  return bytes;
}

// The stream is taken by value because DCMTK wants a pointer to bytes that are not const.
Bytes decode_with_dcmtk(Bytes stream, const FrameShape& shape) {
  std::unique_ptr<DJDecoder> decoder;
  if (shape.sample_bytes == 1)
    decoder.reset(new DJDecompressIJG8Bit(parameters(), OFFalse));
  else
    decoder.reset(new DJDecompressIJG16Bit(parameters(), OFFalse));
  Bytes output(shape.bytes());
  // DCMTK's decoder has to be initialized before decode is called.
  EXPECT_TRUE(decoder->init().good());
  const OFCondition result =
      decoder->decode(stream.data(), static_cast<Uint32>(stream.size()), output.data(),
                      static_cast<Uint32>(output.size()), OFFalse);
  EXPECT_TRUE(result.good()) << result.text();
  return output;
}

// The narrow shapes isolate the edges of prediction: a single sample has no neighbours, a single
// column has only those above, and a single row only those to the left.
const FrameShape kShapes[] = {{1, 1, 1, 1},   {1, 7, 1, 2},   {9, 1, 3, 1},   {61, 43, 1, 1},
                              {61, 43, 1, 2}, {61, 43, 3, 1}, {61, 43, 3, 2}, {300, 200, 1, 2}};

// Any values: differences of all categories, the one of 16 bits among them.
Bytes extremes(const FrameShape& shape) {
  // The fixed seed gives the same pixels in each run, so a failure can be repeated.
  std::mt19937 random(3);
  Bytes pixels(shape.bytes());
  for (std::size_t i = 0; i < pixels.size(); i += shape.sample_bytes) {
    // A step from 0 to 0x8000 is the difference 32768, the only one in category 16. One-byte
    // samples take just the low byte of the choice.
    const std::uint16_t choices[] = {0, 0x8000, 0xFFFF, 0x7FFF,
                                     static_cast<std::uint16_t>(random())};
    std::memcpy(&pixels[i], &choices[random() % 5], shape.sample_bytes);
  }
  return pixels;
}

TEST(LosslessJpeg, WhatItEncodesIsWhatItAndDcmtkDecode) {
  for (const FrameShape& shape : kShapes) {
    // The constant frame is the opposite extreme: after the first sample of each component there
    // are only zero differences, so the code table has hardly any symbols.
    for (const Bytes& pixels :
         {picture(shape, 8 * shape.sample_bytes), extremes(shape), Bytes(shape.bytes(), 7)}) {
      const Bytes stream = EncodeLosslessJpegFrame(pixels, shape);
      EXPECT_EQ(decode(stream, shape), pixels) << shape.columns << " x " << shape.rows;
      EXPECT_EQ(decode_with_dcmtk(stream, shape), pixels) << shape.columns << " x " << shape.rows;
    }
  }
}

TEST(LosslessJpeg, CodesOfEveryLength) {
  // Each category comes twice as often as the one before, and no difference at all comes once.
  for (int categories = 3; categories <= 14; ++categories) {
    std::vector<std::uint16_t> samples = {0x8000, 0x8000};
    // Category 3, for example, adds 8 differences that alternate between +4 and -4. Each pair
    // cancels, so the samples stay near 0x8000 and never wrap around. Counts that double make the
    // Huffman codes grow longer step by step. With 14 categories the row has 32768 samples; one
    // more category would make 65536, too many for a 16-bit width.
    for (int category = 1; category <= categories; ++category)
      for (int i = 0; i < 1 << category; ++i)
        samples.push_back(
            static_cast<std::uint16_t>(samples.back() + (i % 2 ? -1 : 1) * (1 << (category - 1))));
    const FrameShape shape{static_cast<std::uint32_t>(samples.size()), 1, 1, 2};
    Bytes pixels(shape.bytes());
    std::memcpy(pixels.data(), samples.data(), pixels.size());
    const Bytes stream = EncodeLosslessJpegFrame(pixels, shape);
    EXPECT_EQ(decode(stream, shape), pixels) << categories;
    EXPECT_EQ(decode_with_dcmtk(stream, shape), pixels) << categories;
  }
}

TEST(LosslessJpeg, DecodesEveryPredictorAndPointTransform) {
  for (const FrameShape& shape : kShapes) {
    for (int predictor = 1; predictor <= 7; ++predictor) {
      for (int point_transform : {0, 3}) {
        const Bytes pixels = picture(shape, 8 * shape.sample_bytes, predictor);
        const Bytes stream = encode_with_dcmtk(pixels, shape, predictor, point_transform);
        // The reference is DCMTK's result and not the source, because a point transform of 3 drops
        // the three lowest bits of each sample.
        EXPECT_EQ(decode(stream, shape), decode_with_dcmtk(stream, shape))
            << shape.columns << " x " << shape.rows << ", predictor " << predictor << ", "
            << point_transform;
      }
    }
  }
}

// A 16-bit stream whose table gives the code 0 to one category of differences and 10 to the other.
Bytes stream_of(std::uint8_t columns, std::uint8_t rows, std::uint8_t predictor,
                const Bytes& categories, const std::string& bits) {
  // The table has one code of one bit and one of two bits, followed by 14 zero counts, so the two
  // categories land at bytes 36 and 37 and the scan data start at 48.
  Bytes stream = {0xFF, 0xD8, 0xFF, 0xC3, 0,    11,   16, 0,  rows, 0, columns,
                  1,    1,    0x11, 0,    0xFF, 0xC4, 0,  21, 0,    1, 1};
  stream.resize(stream.size() + 14);
  stream.insert(stream.end(), categories.begin(), categories.end());
  stream.insert(stream.end(), {0xFF, 0xDA, 0, 8, 1, 1, 0, predictor, 0, 0});
  // Bits fill each byte from the top, and the last byte is padded with zeros: "010" becomes 0x40.
  // No zero is stuffed after 0xFF, so the bits must not form such a byte.
  for (std::size_t i = 0; i < bits.size(); ++i) {
    if (i % 8 == 0) stream.push_back(0);
    stream.back() |= static_cast<std::uint8_t>((bits[i] - '0') << (7 - i % 8));
  }
  return stream;
}

std::vector<std::uint16_t> samples(const Bytes& stream, const FrameShape& shape,
                                   LosslessJpegDialect dialect) {
  const Bytes bytes = decode(stream, shape, dialect);
  std::vector<std::uint16_t> result(bytes.size() / 2);
  std::memcpy(result.data(), bytes.data(), bytes.size());
  return result;
}

TEST(LosslessJpeg, TheLegacyDialectHasBitsInCategory16AndSignedNeighbours) {
  using Samples = std::vector<std::uint16_t>;
  constexpr auto kStandard = LosslessJpegDialect::kStandard;
  constexpr auto kLegacy = LosslessJpegDialect::kLegacy;
  const FrameShape row{2, 1, 1, 2}, square{2, 2, 1, 2};
  // The first sample is predicted as 32768. In the standard dialect category 16 has no further
  // bits and means 32768, and the sum 65536 wraps to 0. The legacy stream carries 16 bits after
  // the code, here 32769, so the sum wraps to 1. The code 10 then repeats the sample.
  EXPECT_EQ(samples(stream_of(2, 1, 1, {16, 0}, "010"), row, kStandard), (Samples{0, 0}));
  EXPECT_EQ(samples(stream_of(2, 1, 1, {16, 0}, "0100000000000000110"), row, kLegacy),
            (Samples{1, 1}));

  // First row 32768 and 1, then no differences: the last sample is the mean of these two.
  const Bytes mean = stream_of(2, 2, 7, {0, 15}, "010" + std::string(15, '0') + "00");
  // The neighbours are 32768 and 1. Unsigned, their mean is 32769 / 2 = 16384. Read as signed they
  // are -32768 and 1, whose mean is rounded down to -16384, and that is stored as 49152.
  EXPECT_EQ(samples(mean, square, kStandard), (Samples{32768, 1, 32768, 16384}));
  EXPECT_EQ(samples(mean, square, kLegacy), (Samples{32768, 1, 32768, 49152}));
}

TEST(LosslessJpeg, RestartsPredictionAfterEachInterval) {
  // Two rows of one sample, a restart between them; no differences.
  Bytes stream = stream_of(1, 2, 1, {0, 1}, "01111111");
  // This segment sets an interval of one sample. It goes right behind the two bytes of the start
  // marker, because it has to precede the scan.
  const Bytes interval = {0xFF, 0xDD, 0, 4, 0, 1};
  stream.insert(stream.begin() + 2, interval.begin(), interval.end());
  // Restart markers count from 0xD0. The byte after it is the code 0 padded with ones, the same as
  // in the first interval.
  stream.insert(stream.end(), {0xFF, 0xD0, 0x7F});
  const FrameShape shape{1, 2, 1, 2};
  EXPECT_EQ(samples(stream, shape, LosslessJpegDialect::kStandard),
            (std::vector<std::uint16_t>{32768, 32768}));
  stream[stream.size() - 2] = 0xD1;
  EXPECT_THROW(decode(stream, shape), CodecError) << "another restart than the next one";
}

TEST(LosslessJpeg, RefusesStreamsThatItWouldMisread) {
  const FrameShape shape{2, 1, 1, 2};
  // The offsets belong to the layout of stream_of and move if that changes. Unchanged, this stream
  // decodes to two zeros in the dialect test, so each refusal is due to the one changed byte.
  const auto changed = [](std::size_t at, std::uint8_t value) {
    Bytes stream = stream_of(2, 1, 1, {16, 0}, "010");
    stream[at] = value;
    return stream;
  };
  EXPECT_THROW(decode(changed(36, 17), shape), CodecError) << "a category above 16";
  EXPECT_THROW(decode(changed(20, 9), shape), CodecError) << "more codes than symbols";
  // The upper four bits select the table, and only table 0 is defined.
  EXPECT_THROW(decode(changed(44, 1 << 4), shape), CodecError) << "an undefined table";
  EXPECT_THROW(decode(changed(45, 8), shape), CodecError) << "an unknown predictor";
  EXPECT_THROW(decode(Bytes{1, 0xFF, 0xD8, 0xFF}, shape), CodecError) << "start at an odd place";
}

}  // namespace
}  // namespace quennic
