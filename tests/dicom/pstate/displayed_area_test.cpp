#include "dicom/pstate/displayed_area.h"

#include "gtest/gtest.h"

namespace station {
namespace {

// Of a frame of 400 columns and 200 rows, on a screen of 100 by 100 pixels of 0.5 mm.
TEST(ActualDisplayedArea, FollowsSizeModesAndTurns) {
  const TZRPSDisplayedAreaInfo fit{.DisplayedArea = {0, 0, 399, 199},
                                   .PresentationPixelSpacing = {0.25, 0.25}};
  const auto with = [](TZRPSDisplayedAreaInfo info, auto change) {
    change(info);
    return info;
  };
  const TZRPSDisplayedAreaInfo true_size = with(fit, [](auto& i) { i.SizeMode = DVPSD_trueSize; });
  const TZRPSDisplayedAreaInfo magnified = with(fit, [](auto& i) {
    i.SizeMode = DVPSD_magnify;
    i.MagnificationRatio = 2;
  });
  const PresentationScreen screen{.Width = 100, .Height = 100, .PixelSpacing = {0.5, 0.5}};
  PresentationScreen left = screen, unknown = screen, hung = screen;
  left.Alignment = plLeftJustify;
  unknown.PixelSpacing = {};
  hung.AutoSizeZoomFactor = 4;

  const struct {
    const char* name;
    TZRPSDisplayedAreaInfo info;
    PresentationScreen screen;
    TFloat64Rect shown;
  } cases[] = {
      {"to fit", fit, screen, {0, 0, 399, 199}},
      {"to the width",
       with(fit, [](auto& i) { i.FitToWidth = "FIT TO WIDTH"; }),
       screen,
       {0, -100, 399, 299}},
      {"to the width, turned",
       with(fit,
            [](auto& i) {
              i.FitToWidth = "FIT TO WIDTH";
              i.RotationAngle = 90;
            }),
       screen,
       {100, 0, 299, 199}},
      {"true size", true_size, screen, {100, 0, 299, 199}},
      {"at the left", true_size, left, {0, 0, 199, 199}},
      {"at the left, turned over",
       with(true_size, [](auto& i) { i.RotationAngle = 180; }),
       left,
       {200, 0, 399, 199}},
      {"at the left, mirrored",
       with(true_size, [](auto& i) { i.HFlip = true; }),
       left,
       {200, 0, 399, 199}},
      {"flat pixels",
       with(true_size,
            [](auto& i) {
              i.PresentationPixelSpacing = {0.5, 0.25};
            }),
       screen,
       {100, 50, 299, 149}},
      {"flat pixels, turned",
       with(true_size,
            [](auto& i) {
              i.PresentationPixelSpacing = {0.5, 0.25};
              i.RotationAngle = 90;
            }),
       screen,
       {100, 50, 299, 149}},
      {"on an unknown screen",
       with(true_size,
            [](auto& i) {
              i.DisplayedArea = {10, 10, 50, 50};
            }),
       unknown,
       {0, 0, 399, 199}},
      {"magnified", magnified, screen, {175, 75, 224, 124}},
      {"magnified too much",
       with(magnified, [](auto& i) { i.MagnificationRatio = 1000; }),
       screen,
       {196, 96, 203, 103}},
      {"as it is hung", with(fit, [](auto& i) { i.AutoSize = true; }), hung, {175, 75, 224, 124}},
  };
  for (const auto& [name, info, where, shown] : cases) {
    const TFloat64Rect area = GetActualDisplayedArea(info, 400, 200, where);
    EXPECT_NEAR(area.Left, shown.Left, 1e-9) << name;
    EXPECT_NEAR(area.Top, shown.Top, 1e-9) << name;
    EXPECT_NEAR(area.Right, shown.Right, 1e-9) << name;
    EXPECT_NEAR(area.Bottom, shown.Bottom, 1e-9) << name;
  }
}

}  // namespace
}  // namespace station
