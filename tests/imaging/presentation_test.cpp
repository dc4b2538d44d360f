#include "imaging/presentation_entity.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

namespace station {
namespace {

using testing::ElementsAre;

template <class Sample>
std::shared_ptr<ImageFrame> MakeFrame(int columns, std::vector<Sample> samples,
                                      int samples_per_pixel = 1) {
  auto frame = std::make_shared<ImageFrame>();
  frame->Columns = columns;
  frame->SamplesPerPixel = samples_per_pixel;
  frame->Rows = static_cast<int>(samples.size()) / samples_per_pixel / columns;
  frame->BitsAllocated = sizeof(Sample) * 8;
  frame->HighBit = frame->BitsAllocated - 1;
  frame->IsSigned = std::is_signed_v<Sample>;
  frame->Pixels.resize(samples.size() * sizeof(Sample));
  std::memcpy(frame->Pixels.data(), samples.data(), frame->Pixels.size());
  return frame;
}

// The grays of one row, or the blue samples of a color picture.
std::vector<int> Row(const Bitmap& bitmap, int y) {
  std::vector<int> grays;
  for (int x = 0; x < bitmap.Width(); ++x) grays.push_back(bitmap.Pixel(x, y) & 0xFF);
  return grays;
}

std::vector<int> RenderRow(std::shared_ptr<const ImageFrame> frame, Presentation presentation,
                           const RenderOptions& options = {}) {
  const OutputArea output{frame->Columns, frame->Rows};
  return Row(TZRPresentationEntity(frame, options).RenderBitmap(presentation, output), 0);
}

TEST(Palette, ShowsSignedValuesInTheirWindow) {
  auto ct = MakeFrame<std::int16_t>(5, {-1024, 24, 1024, 1064, 3000});
  ct->RescaleIntercept = -1024;
  Presentation soft_tissue{.WindowCenter = 40, .WindowWidth = 256};
  EXPECT_THAT(RenderRow(ct, soft_tissue), ElementsAre(0, 0, 88, 128, 255));
  soft_tissue.Inverse = true;
  EXPECT_THAT(RenderRow(ct, soft_tissue), ElementsAre(255, 255, 167, 127, 0));
}

TEST(Palette, BitsAboveTheStoredOnesCountAsTheExtreme) {
  auto frame = MakeFrame<std::uint16_t>(3, {0, 4095, 0x8000});
  frame->HighBit = 11;
  EXPECT_THAT(RenderRow(frame, {.WindowCenter = 2048, .WindowWidth = 4096}),
              ElementsAre(0, 255, 255));
}

TEST(Palette, PaddingIsBlackAlsoInAnInvertedImage) {
  auto frame = MakeFrame<std::uint16_t>(3, {0, 100, 4000});
  frame->Padding = {0, 50};
  const Presentation inverse{.WindowCenter = 2048, .WindowWidth = 4096, .Inverse = true};
  EXPECT_EQ(RenderRow(frame, inverse)[0], 0);
  EXPECT_GT(RenderRow(frame, inverse)[1], 240);
}

TEST(Palette, TablesTakeThePlaceOfRescalingAndWindow) {
  auto frame = MakeFrame<std::uint8_t>(4, {0, 1, 50, 255});
  std::vector<std::uint16_t> doubled(256);
  for (int i = 0; i < 256; ++i) doubled[i] = 2 * i;
  frame->ModalityLUT = {1, 16, doubled};  // begins at 1
  const Presentation whole{.WindowCenter = 256, .WindowWidth = 512};
  EXPECT_THAT(RenderRow(frame, whole), ElementsAre(0, 0, 49, 254));

  frame->ModalityLUT = {};
  Presentation voi;
  voi.VOILUT = {0, 8, {255, 127, 64, 0}};  // falls: the image is negative
  EXPECT_THAT(RenderRow(frame, voi), ElementsAre(255, 127, 0, 0));
  voi.UseVOILUT({50, 8, {0, 255}});
  voi.ClampedWindow = true;  // moves windows only
  EXPECT_THAT(RenderRow(frame, voi), ElementsAre(0, 0, 0, 255));

  EXPECT_EQ(FixVOILUT({0, 8, {0, 10, 30, 30, 20}}).LUTEntries(), 4);
  EXPECT_EQ(FixVOILUT({0, 8, {30, 20, 5, 9}}).LUTEntries(), 3);
  EXPECT_EQ(FixVOILUT({0, 8, {0, 10, 30}}).LUTEntries(), 3);
}

TEST(Palette, NoTableOrWindowDividesByNothing) {
  auto flat = MakeFrame<std::uint16_t>(2, {7, 7});
  for (const Presentation& p :
       {Presentation{}, Presentation{.VOILUT = {0, 8, {5, 5}}},
        Presentation{.WindowCenter = 7, .WindowWidth = 2, .PresentationLUT = {0, 8, {9, 9}}}}) {
    EXPECT_EQ(RenderRow(flat, p).size(), 2u);
  }
}

TEST(Window, AnUnusableOneBecomesTheRangeOfTheImage) {
  auto frame = MakeFrame<std::int16_t>(2, {-100, 300});
  frame->RescaleIntercept = 1000;
  const struct {
    double center, width, expected_center, expected_width;
  } cases[] = {
      {0, 0, 1100, 400},      // none
      {40, -400, 1100, 400},  // impossible
      {40, 400, 40, 400},     // as it is
      {1e6, 400, 1100, 400},  // above all values
      {40, 0.5, 40, 2},       // too narrow
      {40, 1e6, 40, 65535},   // too wide
  };
  for (const auto& c : cases) {
    Presentation p{.WindowCenter = c.center, .WindowWidth = c.width};
    ValidateVOILUT(*frame, p);
    EXPECT_EQ(p.WindowCenter, c.expected_center);
    EXPECT_EQ(p.WindowWidth, c.expected_width);
  }
}

// 1 2 3
// 4 5 6
std::vector<std::vector<int>> RenderAll(Presentation presentation, OutputArea output) {
  auto frame = MakeFrame<std::uint8_t>(3, {1, 2, 3, 4, 5, 6});
  presentation.WindowCenter = 128;
  presentation.WindowWidth = 256;
  const RenderOptions options{.Interpolate = Interpolation::Nearest};
  const Bitmap bitmap = TZRPresentationEntity(frame, options).RenderBitmap(presentation, output);
  std::vector<std::vector<int>> rows;
  for (int y = 0; y < bitmap.Height(); ++y) rows.push_back(Row(bitmap, y));
  return rows;
}

TEST(Geometry, TurnsClockwiseThenMirrors) {
  using Rows = std::vector<std::vector<int>>;
  const struct {
    int angle;
    bool flip;
    Rows expected;
  } cases[] = {
      {0, false, {{1, 2, 3}, {4, 5, 6}}},    {0, true, {{3, 2, 1}, {6, 5, 4}}},
      {90, false, {{4, 1}, {5, 2}, {6, 3}}}, {-270, true, {{1, 4}, {2, 5}, {3, 6}}},
      {180, false, {{6, 5, 4}, {3, 2, 1}}},  {270, false, {{3, 6}, {2, 5}, {1, 4}}},
  };
  for (const auto& c : cases) {
    const Presentation p{.RotationAngle = c.angle, .HFlip = c.flip};
    const TPoint size = NativeSize(3, 2, p);
    EXPECT_EQ(RenderAll(p, {size.X, size.Y}), c.expected) << c.angle << c.flip;
  }
}

TEST(Geometry, JustifiesWhereThereIsRoom) {
  const struct {
    TZRPresentationAlignment alignment;
    int first_row;
  } cases[] = {{plTopJustify, 0}, {plCenter, 1}, {plBottomJustify, 2}};
  for (const auto& c : cases) {
    const auto rows = RenderAll({}, {3, 4, c.alignment});
    EXPECT_EQ(rows[c.first_row], std::vector({1, 2, 3})) << c.alignment;
  }
}

TEST(Geometry, ShowsAPartEnlargedAndRoomAroundTheImage) {
  EXPECT_EQ(RenderAll({.DisplayedArea = TFloat64Rect{1, 0, 2, 1}}, {4, 4})[3],
            std::vector({5, 5, 6, 6}));
  EXPECT_EQ(RenderAll({.DisplayedArea = TFloat64Rect{-1, -1, 3, 2}}, {5, 4})[1],
            std::vector({0, 1, 2, 3, 0}));
  EXPECT_NE(RenderAll({.DisplayedArea = TFloat64Rect{-10, 0, 13, 1}}, {3, 3})[1][1], 0)
      << "however small";
  EXPECT_THROW(RenderAll({.DisplayedArea = TFloat64Rect{2, 0, 1, 1}}, {4, 4}),
               std::invalid_argument);
  EXPECT_THROW(RenderAll({}, {0, 4}), std::invalid_argument);
}

// Nor is the image stretched, of which the outermost pixels are seen in part.
TEST(Geometry, NoBlackLineStandsBesideAnEnlargedPart) {
  for (const double zoom : {3.0, 7.5, 40.0}) {
    for (const double at : {100.0, 100.5, 101.5}) {
      const TFloat64Rect part(at, at, std::rint(at + 1000 / zoom - 1),
                              std::rint(at + 500 / zoom - 1));
      const auto geometry = ComputeGeometry(512, 512, {.DisplayedArea = part}, {1000, 500});
      const TRect& shown = geometry.Destination;
      EXPECT_TRUE(shown.Left <= 0 && shown.Top <= 0 && shown.Right >= 1000 && shown.Bottom >= 500)
          << zoom << " at " << at;
      EXPECT_NEAR(shown.Width(), geometry.Source.Width() * geometry.ScaleX, 1);
      EXPECT_NEAR(shown.Height(), geometry.Source.Height() * geometry.ScaleX, 1);
    }
  }
}

// What a rectangle shows fills the picture when it is asked for, and nothing else moves.
TEST(Geometry, APartOfAPictureIsFoundInTheImage) {
  for (const int angle : {0, 90, 30, 135}) {
    for (const auto& [flip, alignment] :
         {std::pair(false, plCenter), {true, plCenter}, {true, plLeftJustify}}) {
      Presentation p{.AspectRatio = 1.5, .RotationAngle = angle, .HFlip = flip};
      const OutputArea output{400, 300, alignment};
      const PresentationGeometry before = ComputeGeometry(300, 200, p, output);
      p.DisplayedArea = OutputToImage(before, 300, 200, {200, 150, 300, 225});
      const PresentationGeometry after = ComputeGeometry(300, 200, p, output);
      EXPECT_NEAR(after.ScaleX / before.ScaleX, 4, 0.2) << angle << flip;
      if (!after.IsWarped) continue;
      const auto place = [](const PresentationGeometry& g, int i) {
        return g.Warp[i][0] * 170 + g.Warp[i][1] * 90 + g.Warp[i][2];
      };
      EXPECT_NEAR(place(after, 0), 200 + (place(before, 0) - 250) * 4, 4) << angle << flip;
      EXPECT_NEAR(place(after, 1), 150 + (place(before, 1) - 187.5) * 4, 4) << angle << flip;
    }
  }
}

// A mammogram that is turned a little still lies at the chest's side.
TEST(Geometry, JustifiesWhatLiesAskew) {
  for (const auto& [alignment, first, last] :
       {std::tuple(plLeftJustify, 0, 200), {plCenter, 100, 300}, {plRightJustify, 200, 400}}) {
    const Presentation p{.RotationAngle = 10};
    const auto warp = ComputeGeometry(101, 101, p, {400, 200, alignment}).Warp[0];
    const double corners[] = {warp[2], warp[0] * 100 + warp[2], warp[1] * 100 + warp[2],
                              (warp[0] + warp[1]) * 100 + warp[2]};
    EXPECT_NEAR(std::ranges::min(corners), first, 1);
    EXPECT_NEAR(std::ranges::max(corners), last, 1);
  }
}

TEST(Geometry, AnyOtherAngleTurnsAroundTheMiddle) {
  std::vector<std::uint8_t> cross(21 * 21);
  for (int i = 0; i < 21; ++i) cross[10 * 21 + i] = 255;  // a horizontal line
  auto frame = MakeFrame<std::uint8_t>(21, cross);
  Presentation p{.WindowCenter = 128, .WindowWidth = 256, .RotationAngle = 45};
  const Bitmap bitmap = TZRPresentationEntity(frame).RenderBitmap(p, {21, 21});
  EXPECT_GT(Row(bitmap, 10)[10], 200);
  EXPECT_GT(Row(bitmap, 14)[14], 100) << "clockwise: the right end goes down";
  EXPECT_EQ(Row(bitmap, 6)[14], 0);
}

TEST(Entity, OverlaysColorsAndFilters) {
  auto frame = MakeFrame<std::uint8_t>(4, {10, 10, 200, 10, 10, 10, 10, 10, 10, 10, 10, 10});
  Presentation p{.WindowCenter = 128, .WindowWidth = 256};
  frame->Overlays.push_back({1, 2, 0, 3, {std::byte(3)}, -1});  // its second column lies outside
  EXPECT_THAT(RenderRow(frame, p), ElementsAre(10, 10, 200, 255));
  EXPECT_THAT(RenderRow(frame, p, {.OverlayVisible = false}), ElementsAre(10, 10, 200, 10));
  p.Overlays.push_back({1, 1, 0, 1, {std::byte(1)}, 0});  // a shutter is black, also over negatives
  p.Inverse = true;
  EXPECT_THAT(RenderRow(frame, p), ElementsAre(245, 0, 55, 255));
  p.Inverse = false;
  p.Overlays.clear();

  p.Filters = {{.FilterType = FilterMaximum, .Size = 3}};
  TZRPresentationEntity entity(frame, {.OverlayVisible = false});
  EXPECT_THAT(Row(entity.RenderBitmap(p, {4, 3}), 1), ElementsAre(10, 200, 200, 10));
  p.Filters = {{.FilterType = FilterKernelType, .Size = 3, .Kernel = std::vector(9, 1)}};
  EXPECT_THAT(Row(entity.RenderBitmap(p, {4, 3}), 1), ElementsAre(10, 31, 31, 10));

  p.Filters.clear();
  p.ColorMappingPalette = {{255, 0, 0, 255}, {0, 0, 0, 0}};
  EXPECT_EQ(entity.RenderBitmap(p, {4, 3}).Pixel(2, 0), 0xFF0000C8u);
}

// What was filtered or sharpened before is used again only where it is the same.
TEST(Entity, FollowsEveryChangeOfWhatIsFiltered) {
  std::vector<std::uint16_t> pixels(150 * 150);
  for (int i = 0; i < 150 * 150; ++i) pixels[i] = i % 150 * 20 + i * 7 % 100;
  const auto frame = MakeFrame(150, pixels);
  const TZRFilterInfo median{.FilterType = FilterMedian}, maximum{.FilterType = FilterMaximum};
  TZRPresentationEntity entity(frame);
  for (Presentation p : {Presentation{.UnsharpMaskDegree = 0.5},
                         {.Filters = {median}, .UnsharpMaskDegree = 0.5},
                         {.Filters = {median}},
                         {.Filters = {maximum}, .UnsharpMaskDegree = 0.5},
                         {.UnsharpMaskDegree = 0.5},
                         {.UnsharpMaskDegree = 0.2},
                         {.UnsharpMaskDegree = 0.2, .UnsharpMaskPart = TRect{0, 0, 150, 20}},
                         {}}) {
    for (const double center : {1500, 2000}) {
      p.WindowCenter = center;
      p.WindowWidth = 3000;
      const Bitmap again = entity.RenderBitmap(p, {150, 150});
      const Bitmap anew = TZRPresentationEntity(frame).RenderBitmap(p, {150, 150});
      for (int y = 0; y < 150; ++y) ASSERT_EQ(Row(again, y), Row(anew, y));
    }
  }
}

// What can be drawn on looks like what can't, whichever way the pixels take.
TEST(Entity, GrayImagesLookTheSameInColors) {
  std::vector<std::uint16_t> ramp(1200 * 1000);
  for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = i % 1200;
  const auto frame = MakeFrame<std::uint16_t>(1200, ramp);
  TZRPresentationEntity entity(frame);
  for (const OutputArea& output : {OutputArea{1200, 1000}, {300, 200}, {1300, 1300}}) {
    for (const int angle : {0, 90, 30}) {
      Presentation p{.WindowCenter = 600, .WindowWidth = 1200, .RotationAngle = angle};
      const Bitmap gray = entity.RenderBitmap(p, output);
      const Bitmap colored = entity.RenderBitmap(p, output, PictureFormat::Color);
      ASSERT_TRUE(gray.IsGray() && !colored.IsGray());
      for (int y = 0; y < output.Height; y += 9) {
        for (int x = 0; x < output.Width; ++x) ASSERT_EQ(gray.Pixel(x, y), colored.Pixel(x, y));
      }
    }
  }
}

// Negatives with a padding of 0: between the two lie values that would be bright.
TEST(Entity, PaddingDrawsNoLineAroundTheImage) {
  constexpr int kSize = 1100;
  std::vector<std::uint16_t> pixels(kSize * kSize, 3500);
  for (int i = 0; i < kSize * kSize; ++i) {
    if (i % kSize < 501) pixels[i] = 0;
  }
  const auto frame = MakeFrame<std::uint16_t>(kSize, pixels);
  frame->Padding = {0, 0};
  Presentation p{.WindowCenter = 2048, .WindowWidth = 4096, .Inverse = true};
  const Bitmap bitmap = TZRPresentationEntity(frame).RenderBitmap(p, {400, 400});
  for (int x = 0; x < 400; ++x) EXPECT_LT(Row(bitmap, 200)[x], 45) << x;
}

// Beside something bright, dark pixels become as low as padding is.
TEST(Entity, SharpeningMakesNoPaddingOfTheImage) {
  constexpr int kSize = 200;
  std::vector<std::uint16_t> pixels(kSize * kSize, 30);
  for (int i = 0; i < kSize * kSize; ++i) {
    if (i % kSize >= 100) pixels[i] = 2000;
  }
  const auto frame = MakeFrame<std::uint16_t>(kSize, pixels);
  frame->Padding = {0, 0};
  const Presentation negative{.WindowCenter = 2048, .WindowWidth = 4096, .Inverse = true};
  Presentation filtered = negative, masked = negative;
  filtered.Filters = {{.Kernel = {-1, -1, -1, -1, 16, -1, -1, -1, -1}}};
  masked.UnsharpMaskDegree = 0.3;
  for (Presentation* p : {&filtered, &masked}) {
    const Bitmap bitmap = TZRPresentationEntity(frame).RenderBitmap(*p, {kSize, kSize});
    for (int x = 0; x < 100; ++x) EXPECT_GT(Row(bitmap, 100)[x], 200) << x;
  }
}

TEST(Entity, StoredValuesStayWhatTheyAre) {
  const auto frame = MakeFrame<std::int16_t>(3, {-1, 2, -1024, 300, 4, 32767});
  frame->Overlays.push_back({1, 1, 1, 1, {std::byte(1)}, -1});
  TZRPresentationEntity entity(frame);
  const Bitmap turned = entity.RenderStoredValues({.WindowWidth = 1, .RotationAngle = 90}, {2, 3});
  std::vector<int> values;
  for (int i = 0; i < 6; ++i) {
    const std::uint32_t pixel = turned.Pixel(i % 2, i / 2);
    values.push_back(static_cast<std::int16_t>((pixel >> 8 & 0xFF) | (pixel >> 16 & 0xFF) << 8));
  }
  EXPECT_THAT(values, ElementsAre(300, -1, 32767, 2, 32767, -1024)) << "a drawing is the brightest";
  EXPECT_THROW(TZRPresentationEntity(MakeFrame<std::uint8_t>(1, {1, 2, 3}, 3))
                   .RenderStoredValues({}, {1, 1}),
               std::invalid_argument);
}

// Calcifications are as small.
TEST(Entity, NoBrightDotVanishesHoweverTheImageShrinks) {
  constexpr int kSize = 2048, kDistance = 128;
  std::vector<std::uint16_t> pixels(kSize * kSize, 1000);
  for (int i = 0; i < 225; ++i) {  // at all places between the picture's pixels
    const int x = (i % 15 + 1) * kDistance + i % 11, y = (i / 15 + 1) * kDistance + i % 7;
    for (const int place : {0, 1, kSize, kSize + 1}) pixels[y * kSize + x + place] = 4000;
  }
  auto frame = MakeFrame<std::uint16_t>(kSize, pixels);
  for (const int angle : {0, 90, 45}) {
    for (const int size : {256, 512, 1000}) {
      Presentation p{.WindowCenter = 1500, .WindowWidth = 1500, .RotationAngle = angle};
      const Bitmap picture = TZRPresentationEntity(frame).RenderBitmap(p, {size, size});
      const int background = picture.Pixel(size / 2, size / 2 + 1) & 0xFF;
      int seen = 0;
      const int reach = size * kDistance / kSize / (angle == 45 ? 2 : 1);
      // Each dot has a cell of its own; of a turned image the middle one must do.
      for (int row = 1; row < 16; ++row) {
        for (int column = 1; column < 16; ++column) {
          if (angle == 45 && (row != 8 || column != 8)) continue;
          int brightest = 0;
          for (int y = row * size / 16 - reach / 2; y < row * size / 16 + reach / 2; ++y) {
            for (int x = column * size / 16 - reach / 2; x < column * size / 16 + reach / 2; ++x) {
              brightest = std::max<int>(brightest, picture.Pixel(x, y) & 0xFF);
            }
          }
          seen += brightest >= background + 4;
        }
      }
      EXPECT_EQ(seen, angle == 45 ? 1 : 225) << angle << " " << size;
    }
  }
}

TEST(Entity, ColorsStayAsTheyAreWithoutAWindow) {
  std::vector<std::uint8_t> ramp(256 * 3);
  for (int i = 0; i < 256; ++i) ramp[i * 3] = ramp[i * 3 + 1] = ramp[i * 3 + 2] = i;
  const auto frame = MakeFrame<std::uint8_t>(256, ramp, 3);
  Presentation p;
  const auto shown = Row(TZRPresentationEntity(frame).RenderBitmap(p, {256, 1}), 0);
  for (int i = 0; i < 256; ++i) ASSERT_EQ(shown[i], i);
  EXPECT_EQ(RenderRow(frame, p), shown) << "also in the window that was told";
}

TEST(Entity, ShrinksLargeImagesWithoutChangingTheirGrays) {
  std::vector<std::uint16_t> ramp(1200 * 1000);
  for (std::size_t i = 0; i < ramp.size(); ++i) ramp[i] = i % 1200;
  auto frame = MakeFrame<std::uint16_t>(1200, ramp);
  Presentation p{.WindowCenter = 600, .WindowWidth = 1200};
  const auto row = Row(TZRPresentationEntity(frame).RenderBitmap(p, {300, 250}), 100);
  for (int x = 0; x < 300; ++x) EXPECT_NEAR(row[x], x * 256 / 300, 2);
}

}  // namespace
}  // namespace station
