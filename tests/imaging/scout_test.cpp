#include <gtest/gtest.h>

#include "imaging/picture/scout.h"
#include "imaging/read_frame.h"
#include "tests/imaging/center_of_light.h"
#include "tests/imaging/slices.h"

namespace station {
namespace {

constexpr TPoint kPicture{200, 200};

TZRScoutPicture MakeScout(int angle = 0, bool flip = false) {
  const auto scout = MakeSagittalSlice();
  Presentation presentation = DefaultPresentation(*scout, 0);
  presentation.RotationAngle = angle;
  presentation.HFlip = flip;
  return {scout, 0, ReadImageFrame(*scout, 0), std::move(presentation)};
}

TEST(Scout, TheLinePassesThroughWhatTheSliceShows) {
  const auto slice = MakeAxialSlice(kBrightPlace.Z);
  for (const int angle : {0, 90, 180, 270}) {
    for (const bool flip : {false, true}) {
      TZRScoutPicture scout = MakeScout(angle, flip);
      const TFloat64Point bright = CenterOfLight(scout.Draw(kPicture));
      scout.UpdateReferenceLine(*slice, 0);
      const Bitmap picture = scout.Draw(kPicture);
      const bool lies = angle % 180 == 0;
      const auto gray = [&](double along, double across) {
        const TFloat64Point p =
            bright + (lies ? TFloat64Point(along, across) : TFloat64Point(across, along));
        return int(picture.Pixel(int(p.X), int(p.Y)) & 0xFF);
      };
      for (const int along : {-30, 20}) {
        EXPECT_GT(gray(along, 0) + gray(along, 1) + gray(along, -1), 200) << angle << ' ' << flip;
        EXPECT_EQ(gray(along, 3) + gray(along, -3), 0) << angle << ' ' << flip;
      }
    }
  }
}

TEST(Scout, HasNoLineOfSlicesThatLieElsewhere) {
  TZRScoutPicture scout = MakeScout();
  const Bitmap plain = scout.Draw(kPicture);
  const auto other_frame = MakeAxialSlice(kBrightPlace.Z);
  other_frame->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.8");
  const auto slice = MakeAxialSlice(kBrightPlace.Z);
  for (const auto& elsewhere : {MakeAxialSlice(500), MakeSagittalSlice(), other_frame}) {
    scout.UpdateReferenceLine(*slice, 0);
    EXPECT_TRUE(scout.ValidScoutImage());
    scout.UpdateReferenceLine(*elsewhere, 0);
    EXPECT_FALSE(scout.ValidScoutImage());
    EXPECT_EQ(CenterOfLight(scout.Draw(kPicture)), CenterOfLight(plain));
  }
  const std::string uid = slice->SeriesObjectAttribute.SOPInstanceUID();
  EXPECT_TRUE(scout.IsSameRefImage(uid, 0));
  EXPECT_FALSE(scout.IsSameRefImage(uid, 1));
}

}  // namespace
}  // namespace station
