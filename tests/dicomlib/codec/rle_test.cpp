#include "dicomlib/codec/rle.h"

#include <gtest/gtest.h>

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;

// An RLE fragment of these segments, each padded to an even length.
Bytes fragment(const std::vector<Bytes>& segments) {
  Bytes bytes(64);
  bytes[0] = static_cast<std::uint8_t>(segments.size());
  for (std::size_t s = 0; s < segments.size(); ++s) {
    bytes[4 * (s + 1)] = static_cast<std::uint8_t>(bytes.size());
    bytes[4 * (s + 1) + 1] = static_cast<std::uint8_t>(bytes.size() >> 8);
    bytes.insert(bytes.end(), segments[s].begin(), segments[s].end());
    if (bytes.size() % 2) bytes.push_back(0);
  }
  return bytes;
}

Bytes decode(const Bytes& fragment, const FrameShape& shape) {
  Bytes output(shape.bytes(), 0xAA);
  DecodeRLEFrame(fragment, shape, output);
  return output;
}

TEST(Rle, EncodesRowsAsPackBits) {
  const struct {
    const char* what;
    FrameShape shape;
    Bytes pixels;
    std::vector<Bytes> segments;
  } cases[] = {
      {"a pair inside a literal joins it", {4, 1, 1, 1}, {1, 2, 2, 3}, {{3, 1, 2, 2, 3}}},
      {"a pair at the end stays a run", {3, 1, 1, 1}, {1, 2, 2}, {{0, 1, 0xFF, 2}}},
      {"two pairs stay runs", {6, 1, 1, 1}, {1, 2, 2, 3, 3, 4}, {{0, 1, 0xFF, 2, 0xFF, 3, 0, 4}}},
      {"a long run is cut at 128", {130, 1, 1, 1}, Bytes(130, 7), {{0x81, 7, 0xFF, 7}}},
      {"runs end with their row", {3, 2, 1, 1}, Bytes(6, 7), {{0xFE, 7, 0xFE, 7}}},
      {"high bytes come first", {1, 1, 1, 2}, {0x34, 0x12}, {{0, 0x12}, {0, 0x34}}},
      {"color goes plane by plane", {1, 1, 3, 1}, {1, 2, 3}, {{0, 1}, {0, 2}, {0, 3}}},
      {"high bytes of each plane first",
       {1, 1, 3, 2},
       {1, 2, 3, 4, 5, 6},
       {{0, 2}, {0, 1}, {0, 4}, {0, 3}, {0, 6}, {0, 5}}},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(EncodeRLEFrame(c.pixels, c.shape), fragment(c.segments)) << c.what;
    EXPECT_EQ(decode(fragment(c.segments), c.shape), c.pixels) << c.what;
  }
}

TEST(Rle, CutsALiteralAtItsLongestAndAtTheEndOfThePlane) {
  Bytes different(300);
  for (std::size_t i = 0; i < different.size(); ++i) different[i] = static_cast<std::uint8_t>(i);
  const FrameShape shape{300, 1, 1, 1};
  EXPECT_EQ(decode(EncodeRLEFrame(different, shape), shape), different);

  EXPECT_EQ(decode(fragment({{3, 1, 2, 3, 4}}), {2, 1, 1, 1}), (Bytes{1, 2}));
  EXPECT_EQ(decode(fragment({{0x81, 9}}), {2, 1, 1, 1}), (Bytes{9, 9}));
}

TEST(Rle, LeavesZeroWhatASegmentLacks) {
  EXPECT_EQ(decode(fragment({{1, 5, 6}}), {2, 2, 1, 1}), (Bytes{5, 6, 0, 0}));
  EXPECT_EQ(decode(fragment({{0x7F, 5}}), {2, 2, 1, 1}), (Bytes{5, 0, 0, 0}));
}

TEST(Rle, RefusesSegmentsThatDoNotFit) {
  const FrameShape shape{2, 1, 1, 2};
  const Bytes good = fragment({{1, 5, 6}, {1, 7, 8}});
  const auto changed = [&](std::size_t at, std::uint8_t value) {
    Bytes bytes = good;
    bytes[at] = value;
    return bytes;
  };
  EXPECT_NO_THROW(decode(good, shape));
  EXPECT_THROW(decode(Bytes(good.begin(), good.begin() + 64), shape), CodecError);
  EXPECT_THROW(decode(changed(0, 1), shape), CodecError) << "number of segments";
  EXPECT_THROW(decode(changed(0, 200), shape), CodecError) << "number of segments";
  EXPECT_THROW(decode(changed(4, 10), shape), CodecError) << "a segment inside the header";
  EXPECT_THROW(decode(changed(8, 62), shape), CodecError) << "segments out of order";
  EXPECT_THROW(decode(changed(11, 0x7F), shape), CodecError) << "a segment behind the end";
}

}  // namespace
}  // namespace quennic
