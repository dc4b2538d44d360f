/*
 * Checks the strength of the unsharp mask and the square to which it can be confined. `PictureOf`
 * builds an image in memory with a frame of noise and a `TZRPicture` on it. A `TZRUnsharpMask` is
 * then attached to that picture, and what it does is seen by drawing the picture before and after.
 */
#include "imaging/picture/unsharp_mask.h"

#include <gtest/gtest.h>

#include "dicom/factory.h"

namespace station {
namespace {

// Without pixels of its own: gray noise serves.
struct PictureOf {
  explicit PictureOf(int side) {
    image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.1"));
    TZRImageAttribute& attribute = image->ImageAttribute;
    attribute.SetTagStr({0x0008, 0x0018}, "1.2.3");
    attribute.SetTagStr({0x0020, 0x000D}, "1.2");
    attribute.SetTagStr({0x0020, 0x000E}, "1.2.1");
    attribute.SetTagStr({0x0028, 0x0004}, "MONOCHROME2");
    // Elements of group 0028: one sample per pixel, rows, columns, and unsigned values of 12 bits
    // in 16. They have to agree with the `ImageFrame` below.
    for (const auto& [element, value] : {std::pair(0x0002, 1),
                                         {0x0010, side},
                                         {0x0011, side},
                                         {0x0100, 16},
                                         {0x0101, 12},
                                         {0x0102, 11},
                                         {0x0103, 0}}) {
      attribute.SetTagInt({0x0028, static_cast<std::uint16_t>(element)}, value);
    }
    auto frame = std::make_shared<ImageFrame>(
        ImageFrame{.Columns = side, .Rows = side, .BitsAllocated = 16, .HighBit = 11});
    frame->Pixels.resize(std::size_t(2) * side * side);
    for (std::size_t i = 0; i < frame->Pixels.size(); i += 2) {
      // The low byte comes from bits 24 to 31 of the product, and the high byte is 6, so values
      // lie between 1536 and 1791, well within 12 bits. Pixel 0 is 1536, pixel 1 is 0x69E = 1694.
      frame->Pixels[i] = std::byte(i / 2 * 2654435761u >> 24);
      frame->Pixels[i + 1] = std::byte(6);
    }
    picture = std::make_unique<TZRPicture>(nullptr, image, 0, nullptr, frame);
    picture->Show.DrawTexts = false;
  }

  std::shared_ptr<TZRDicomImage> image;
  std::unique_ptr<TZRPicture> picture;
};

TEST(UnsharpMask, GrowsInStepsThatAreWorthDrawing) {
  PictureOf shown(600);
  TZRUnsharpMask mask(*shown.picture);
  // Small changes add up unseen: 0.04 still reads as 0, and 0.06 is taken over whole.
  mask.AddDeltaDegree(0.02);
  mask.AddDeltaDegree(0.02);
  EXPECT_EQ(mask.Degree(), 0);
  mask.AddDeltaDegree(0.02);
  EXPECT_NEAR(mask.Degree(), 0.06, 1e-9);
  mask.SetDegree(0.88);
  // 0.94 would be too much: the degree ends at 0.9, and below at 0.
  mask.AddDeltaDegree(0.06);
  EXPECT_NEAR(mask.Degree(), 0.9, 1e-9);
  mask.AddDeltaDegree(-5);
  EXPECT_EQ(mask.Degree(), 0);
}

TEST(UnsharpMask, RunsInASquareThatStaysInTheImage) {
  PictureOf shown(800);
  const TPoint size{800, 800};
  // A copy, so that drawing again can't change it.
  const Bitmap before = shown.picture->Draw(size);
  TZRUnsharpMask mask(*shown.picture);
  mask.SetDegree(0.5);
  mask.SetUseROI(true);
  ASSERT_TRUE(mask.UseROI());
  // The centre is put into the corner, but the square has to move back into the image; no more
  // than 7 pixels may stick out.
  mask.SetROICenter({0, 0});
  const TRect rect = mask.ROIRect();
  EXPECT_EQ(rect.Width(), 386);
  EXPECT_GE(rect.Left, -7);
  const Bitmap& after = shown.picture->Draw(size);
  int inside = 0, outside = 0;
  for (int i = 0; i < size.X * size.Y; ++i) {
    const int x = i % size.X, y = i / size.X;
    if (after.Pixel(x, y) == before.Pixel(x, y)) continue;
    // The square lies in the upper left corner, so its right and bottom edges are enough to tell
    // inside from outside.
    ++(x < rect.Right && y < rect.Bottom ? inside : outside);
  }
  EXPECT_GT(inside, 10'000);
  EXPECT_EQ(outside, 0);

  // An image of 300 pixels is smaller than the square of 386, so the wish for a square is not
  // granted.
  PictureOf small(300);
  TZRUnsharpMask everywhere(*small.picture);
  everywhere.SetUseROI(true);
  EXPECT_FALSE(everywhere.UseROI());
}

}  // namespace
}  // namespace station
