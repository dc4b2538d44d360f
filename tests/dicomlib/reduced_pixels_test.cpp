/*
 * Compresses a synthetic ramp into an object and reads it back at a number of halvings, checking
 * size and brightness. One buffer of full size serves each reading, and the call reports how much
 * of it is used. Objects in two other transfer syntaxes must be refused.
 */
#include <gtest/gtest.h>

#include "tests/dicomlib/images.h"

namespace quennic {
namespace {

// A ramp of 12 bits, whose neighbours hardly differ.
ObjectOwner ramp(const char* syntax, std::uint16_t columns, std::uint16_t rows) {
  ObjectOwner object(DCMNewDDO());
  std::vector<std::uint16_t> pixels(std::size_t{columns} * rows);
  // Values stay below 4000, so they fit in 12 bits, which reach 4095.
  for (std::size_t i = 0; i < pixels.size(); ++i)
    pixels[i] = static_cast<std::uint16_t>(i % columns * 4000 / columns);
  EXPECT_TRUE(DCMSetImagePixel(object.get(), 1, 1, "MONOCHROME2", rows, columns, 16, 12, 11, 0, 1,
                               0, pixels.data(), static_cast<std::uint32_t>(pixels.size() * 2),
                               syntax, 90, 1, false));
  return object;
}

TEST(ReducedPixels, AreTheSamePictureWithFewerOfThem) {
  const ObjectOwner object = ramp("1.2.840.10008.1.2.4.90", 601, 200);
  std::vector<std::uint16_t> pixels(601 * 200);
  // Sizes round up: 601 / 8 gives 76. Asking for 99 halvings stops at five: 601 / 32 gives 19, 200
  // / 32 gives 7.
  for (const auto& [halvings, expected_columns, expected_rows] :
       {std::tuple(0, 601, 200), {1, 301, 100}, {3, 76, 25}, {99, 19, 7}}) {
    std::uint16_t columns = 0, rows = 0;
    ASSERT_TRUE(
        DCMReadReducedImagePixels(object.get(), 1, halvings, pixels.data(), &columns, &rows))
        << halvings;
    EXPECT_EQ(columns, expected_columns);
    EXPECT_EQ(rows, expected_rows);
    // With 76 columns a step is 4000 / 76 = 52, so 60 is tolerated.
    for (int x = 1; x < columns - 1; ++x)
      EXPECT_NEAR(pixels[(rows / 2) * columns + x], x * 4000 / columns, 4000 / columns + 8);
  }
}

TEST(ReducedPixels, OtherFramesHaveNone) {
  std::vector<std::uint16_t> pixels(64 * 64, 7);
  std::uint16_t columns = 0, rows = 0;
  for (const char* syntax : {"1.2.840.10008.1.2.1", "1.2.840.10008.1.2.4.70"}) {
    const ObjectOwner object = ramp(syntax, 64, 64);
    EXPECT_FALSE(DCMReadReducedImagePixels(object.get(), 1, 1, pixels.data(), &columns, &rows));
    EXPECT_EQ(pixels[0], 7);
  }
}

}  // namespace
}  // namespace quennic
