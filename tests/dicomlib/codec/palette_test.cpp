#include "dicomlib/codec/palette.h"

#include <gtest/gtest.h>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"

namespace quennic {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Words = std::vector<Uint16>;

constexpr std::uint16_t kPlain = 0x1201;
constexpr std::uint16_t kSegmented = 0x1221;

// The colors that the indices get from a palette whose three tables are the same.
Bytes look_up(const Words& descriptor, std::uint16_t kind, const Words& data,
              const Bytes& indices) {
  DcmDataset dataset;
  for (std::uint16_t color = 0; color < 3; ++color) {
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1101 + color, EVR_US), descriptor.data(), 3);
    dataset.putAndInsertUint16Array(DcmTag(0x0028, kind + color, EVR_OW), data.data(), data.size());
  }
  const auto palette = Palette::read(dataset);
  if (!palette) return {};
  Bytes pixels(3 * indices.size());
  palette->ConvertPaletteColorToRGB(indices, 1, ColorOrder::kRedFirst, pixels.data());
  Bytes reds;
  for (std::size_t i = 0; i < indices.size(); ++i) reds.push_back(pixels[3 * i]);
  return reds;
}

TEST(Palette, ReadsTablesOfAllForms) {
  const struct {
    const char* what;
    Words descriptor;
    std::uint16_t kind;
    Words data;
    Bytes indices, expected;
  } cases[] = {
      {"16-bit entries; indices outside take the first and the last",
       {3, 16, 16},
       kPlain,
       {0x1100, 0x2200, 0x3300},
       {10, 16, 17, 18, 99},
       {0x11, 0x11, 0x22, 0x33, 0x33}},
      {"8-bit entries in words", {3, 0, 8}, kPlain, {1, 2, 3}, {0, 1, 2}, {1, 2, 3}},
      {"8-bit entries, two to a word",
       {4, 0, 8},
       kPlain,
       {0x0201, 0x0403},
       {0, 1, 2, 3},
       {1, 2, 3, 4}},
      {"the same, declared as 16-bit ones",
       {4, 0, 16},
       kPlain,
       {0x0201, 0x0403},
       {0, 1, 2, 3},
       {1, 2, 3, 4}},
      {"8-bit entries in words, declared as 16-bit ones",
       {3, 0, 16},
       kPlain,
       {1, 2, 3},
       {0, 1, 2},
       {1, 2, 3}},
      {"fewer entries than declared", {200, 0, 16}, kPlain, {0x100, 0x200}, {1, 150}, {2, 2}},
      {"more bits than a word has", {1, 0, 65535}, kPlain, {0xFFFF}, {0}, {1}},
      {"a discrete, then a linear segment",
       {5, 0, 8},
       kSegmented,
       {0, 1, 0, 1, 4, 100},
       {0, 1, 2, 3, 4},
       {0, 25, 50, 75, 100}},
      {"an indirect segment repeats earlier ones",
       {4, 0, 8},
       kSegmented,
       {0, 2, 7, 9, 2, 1, 0, 0},
       {0, 1, 2, 3},
       {7, 9, 7, 9}},
      {"an indirect segment that names itself ends the table",
       {9, 0, 8},
       kSegmented,
       {0, 1, 5, 2, 1, 3, 0},
       {0, 8},
       {5, 5}},
      {"a segment longer than its data ends the table",
       {9, 0, 8},
       kSegmented,
       {0, 1, 5, 0, 50, 1},
       {0, 8},
       {5, 5}},
  };
  for (const auto& c : cases)
    EXPECT_EQ(look_up(c.descriptor, c.kind, c.data, c.indices), c.expected) << c.what;
}

TEST(Palette, IsMissingWithoutItsTables) {
  DcmDataset dataset;
  EXPECT_EQ(Palette::read(dataset), nullptr);
  EXPECT_TRUE(look_up({0, 0, 8}, kSegmented, {2, 1, 0, 0}, {0}).empty());
}

TEST(Palette, OfSignedPixelsMayBeginBelowZero) {
  DcmDataset dataset;
  dataset.putAndInsertUint16(DCM_PixelRepresentation, 1);
  const Sint16 descriptor[] = {3, -1, 8};
  const Uint16 data[] = {10, 20, 30};
  for (std::uint16_t color = 0; color < 3; ++color) {
    auto* signed_words = new DcmSignedShort(DcmTag(0x0028, 0x1101 + color, EVR_SS));
    signed_words->putSint16Array(descriptor, 3);
    dataset.insert(signed_words);
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1201 + color, EVR_OW), data, 3);
  }
  const auto palette = Palette::read(dataset);
  Bytes pixels(12);
  palette->ConvertPaletteColorToRGB(Bytes{0xFE, 0xFF, 0, 5}, 1, ColorOrder::kRedFirst,
                                    pixels.data());
  EXPECT_EQ(pixels, (Bytes{10, 10, 10, 10, 10, 10, 20, 20, 20, 30, 30, 30}));
  palette->ConvertPaletteColorToRGB(Bytes{0xFE, 0xFF, 0xFF, 0xFF, 0, 0, 1, 0}, 2,
                                    ColorOrder::kRedFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{10, 10, 10, 10, 10, 10, 20, 20, 20, 30, 30, 30}));
}

TEST(Palette, MapsWideIndicesBlueFirst) {
  DcmDataset dataset;
  const Uint16 descriptor[] = {2, 1000, 16};
  for (std::uint16_t color = 0; color < 3; ++color) {
    const Uint16 data[] = {static_cast<Uint16>((color + 1) << 8), 0};
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1101 + color, EVR_US), descriptor, 3);
    dataset.putAndInsertUint16Array(DcmTag(0x0028, 0x1201 + color, EVR_OW), data, 2);
  }
  Bytes pixels(6);
  Palette::read(dataset)->ConvertPaletteColorToRGB(Bytes{0xE8, 3, 0xE9, 3}, 2,
                                                   ColorOrder::kBlueFirst, pixels.data());
  EXPECT_EQ(pixels, (Bytes{3, 2, 1, 0, 0, 0}));
}

}  // namespace
}  // namespace quennic
