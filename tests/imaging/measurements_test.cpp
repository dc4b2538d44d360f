/*
 * Checks what is measured in an image: statistics of the pixels under a region, then lengths,
 * angles, areas and the label of a region. Statistics are taken from an ImageFrame and compared
 * with a plain loop over its pixels. The other measurements need a MeasuredImage, which is either
 * filled in by hand or read from an image together with a stored state. Ovals are checked against
 * polygons along their rim, so that both kinds of region have to agree.
 */
#include "imaging/layers/measurements.h"

#include <dcmtk/dcmdata/dctk.h>
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "dicom/factory.h"
#include "foundation/numbers.h"
#include "imaging/stored_presentation.h"

namespace station {
namespace {

// Signed values of 12 bits that differ from pixel to pixel, some below 0 when they are rescaled.
ImageFrame SignedFrame() {
  ImageFrame frame{.Columns = 61, .Rows = 47, .HighBit = 11, .IsSigned = true};
  frame.RescaleSlope = 0.5;
  frame.RescaleIntercept = -100;
  for (int i = 0; i < frame.Columns * frame.Rows; ++i) {
    // 7919 is odd, so no value comes twice among the 2867 pixels, and a wrong choice of pixels is
    // likely to show in the results. Pixel 1 gets 7919 % 4096 - 2048 = 1775, which is rescaled to
    // 787.5.
    const auto value = static_cast<std::int16_t>(i * 7919 % 4096 - 2048);
    // The low byte comes first, as the test reads the buffer as 16-bit integers later.
    frame.Pixels.push_back(std::byte(value & 0xFF));
    frame.Pixels.push_back(std::byte(value >> 8 & 0xFF));
  }
  return frame;
}

TFloat64PointArray PointsOnRim(const Oval& oval) {
  constexpr int kCount = 5000;
  TFloat64PointArray points;
  // The last step comes back to the first point. CalcPerimeter doesn't close an outline by itself,
  // so without it one side would be missing.
  for (int i = 0; i <= kCount; ++i) {
    const double angle = 2 * std::numbers::pi * i / kCount;
    points.push_back(oval.Center + oval.HalfAxis * std::cos(angle) +
                     oval.OtherHalfAxis * std::sin(angle));
  }
  return points;
}

// The half axes are perpendicular, as 15 * -6 + 9 * 10 = 0, but parallel to neither rows nor
// columns. The oval lies entirely within the 61 x 47 pixels of SignedFrame().
constexpr Oval kOblique{{30, 20}, {15, 9}, {-6, 10}};

TEST(Statistics, CountPixelsWhoseMiddleLiesInside) {
  const ImageFrame frame = SignedFrame();
  // This outline crosses itself, reaches beyond the frame on several sides and isn't closed.
  const TFloat64PointArray star{{5, 3}, {55.5, 40}, {58, -9}, {20, 70}, {-8, 25.5}};
  const TFloat64PointArray rim = PointsOnRim(kOblique);
  const std::pair<Region, const TFloat64PointArray*> cases[] = {
      {kOblique, &rim}, {rim, &rim}, {star, &star}};
  const auto* const pixels = reinterpret_cast<const std::int16_t*>(frame.Pixels.data());
  for (const bool allow_negative : {true, false}) {
    for (const auto& [region, outline] : cases) {
      std::vector<double> values;
      for (int i = 0; i < frame.Columns * frame.Rows; ++i) {
        // A pixel counts if its middle is inside, hence the 0.5. Index 62 is column 1 of row 1 and
        // is tested at (1.5, 1.5).
        if (!PtInPolygon(*outline, {i % frame.Columns + 0.5, i / frame.Columns + 0.5})) continue;
        const double value = pixels[i] * 0.5 - 100;
        // Negative values are raised to 0, not left out, so the number of pixels stays the same.
        values.push_back(allow_negative ? value : std::max(0.0, value));
      }
      // Guards against a comparison of next to nothing.
      ASSERT_GT(values.size(), 300u);
      const Statistics truth = MeanStdDevAndMax(values);
      const TROIStats stats = CalcStatisticInfo(frame, region, allow_negative);
      EXPECT_NEAR(stats.Mean, truth.Mean, 1e-6);
      EXPECT_NEAR(stats.StdDev, truth.StdDev, 1e-6);
      EXPECT_EQ(stats.Max, truth.Max);
      std::int64_t counted = 0;
      double sum = 0;
      // Histo holds how many pixels have the value in Val at the same index. The counts must add
      // up to the pixels inside, and the weighted sum must give the mean, so no value may be lost
      // or rounded coarsely.
      for (std::size_t i = 0; i < stats.Histo.size(); ++i) {
        counted += stats.Histo[i];
        sum += stats.Histo[i] * stats.Val[i];
      }
      EXPECT_EQ(counted, std::ssize(values));
      EXPECT_NEAR(sum / counted, truth.Mean, 1e-6);
    }
  }
}

TEST(Statistics, NonsenseHasNone) {
  const ImageFrame frame = SignedFrame();
  const double nan = std::nan(""), infinite = INFINITY;
  // In turn: an oval without extent, one with a center that is no number, one of infinite width,
  // one far outside the frame, no points at all, and a corner that is no number. Zeros are
  // expected, not NaN or an exception.
  for (const Region& region :
       {Region(Oval{{30, 20}, {0, 0}, {0, 0}}), Region(Oval{{nan, 20}, {5, 0}, {0, 5}}),
        Region(Oval{{30, 20}, {infinite, 0}, {0, 5}}), Region(Oval{{1e9, 1e9}, {5, 0}, {0, 5}}),
        Region(TFloat64PointArray{}), Region(TFloat64PointArray{{1, 1}, {nan, 9}, {9, 9}})}) {
    const TROIStats stats = CalcStatisticInfo(frame, region, true);
    EXPECT_EQ(stats.Max, 0);
    EXPECT_EQ(stats.Mean, 0);
    EXPECT_EQ(stats.StdDev, 0);
  }
  ImageFrame cut_off = frame;
  // The frame would need 61 * 47 * 2 = 5734 bytes. With fewer, even a sound region yields 0.
  cut_off.Pixels.resize(100);
  EXPECT_EQ(CalcStatisticInfo(cut_off, kOblique, true).Max, 0);
}

TEST(Measurements, TakePixelsAsTheyAre) {
  MeasuredImage image;
  const TFloat64PointArray line{{10, 10}, {40, 30}};
  // Without a pixel size, lengths are in pixels.
  EXPECT_NEAR(CalcLength(image, line).Value, std::hypot(30, 20), 1e-9);
  EXPECT_FALSE(CalcLength(image, line).IsCalibrated);

  image.PixelSize = {0.05, 0.1};  // twice as high as wide
  // Sizes are in centimeters: 30 * 0.05 = 1.5 across and 20 * 0.1 = 2 down make 2.5.
  EXPECT_NEAR(CalcLength(image, line).Value, 2.5, 1e-9);
  EXPECT_TRUE(CalcLength(image, line).IsCalibrated);
  // The vertex is the second point. On square pixels this would be 45 degrees, but here the second
  // leg goes 0.5 across and 1 down.
  EXPECT_NEAR(CalcAngle(image, {20, 10}, {10, 10}, {20, 20}), 63.435, 0.001);
  EXPECT_NEAR(CalcAngle(image, {20, 10}, {10, 10}, {-5, 10}), 180, 1e-9);
  // A leg without length has no direction, and the angle is 0.
  EXPECT_EQ(CalcAngle(image, {10, 10}, {10, 10}, {20, 20}), 0);
  const TFloat64PointArray box{{0, 0}, {20, 0}, {20, 10}, {0, 10}};
  EXPECT_NEAR(CalcArea(image, box).Value, 1, 1e-9);
  // Three sides of 1 cm are counted. The way back from the last corner to the first would make it
  // 4.
  EXPECT_NEAR(CalcPerimeter(image, box).Value, 3, 1e-9) << "it isn't closed";

  // On such pixels even the circle becomes an ellipse, so its radius in pixels isn't enough for
  // the perimeter.
  for (const Oval& oval : {kOblique, Oval{{30, 20}, {10, 0}, {0, 10}}}) {
    const Region rim = PointsOnRim(oval);
    EXPECT_NEAR(CalcArea(image, oval).Value, CalcArea(image, rim).Value, 1e-4);
    EXPECT_NEAR(CalcPerimeter(image, oval).Value, CalcPerimeter(image, rim).Value, 1e-3);
  }
}

TEST(Measurements, UltrasoundHasASizeByRegion) {
  enum { kSeconds = 4, kCentimeters = 3 };
  // Regions cover the rows 0 to 99. The vertical step is twice the horizontal one and negative,
  // which must not make a length negative.
  const auto region = [](int left, int right, int unit, int format, double delta) {
    return TZRUSRegionCalibration{.RegionLocationMinX0 = std::uint32_t(left),
                                  .RegionLocationMaxX1 = std::uint32_t(right),
                                  .RegionLocationMaxY1 = 99,
                                  .PhysicalUnitsXDirection = std::uint16_t(unit),
                                  .PhysicalUnitsYDirection = kCentimeters,
                                  .PhysicalDeltaX = delta,
                                  .PhysicalDeltaY = -2 * delta,
                                  .RegionSpatialFormat = std::uint16_t(format)};
  };
  const MeasuredImage image{
      .PixelSize = {1, 1},
      .Regions = {region(0, 99, kCentimeters, 1, 0.01), region(100, 199, kSeconds, 2, 0.1),
                  region(200, 299, kCentimeters, 1, 0), region(300, 399, kCentimeters, 0, 0.01)}};
  // Within the first region, 30 * 0.01 and 20 * 0.02 make 0.5, and the far edge at 100 still
  // belongs to it. Where the horizontal unit is seconds, a vertical line has 10 * 0.2 = 2 cm and a
  // slight slant is ignored: 15 rows make 3. A horizontal line there, one across two regions, one
  // that leaves them at the bottom and one in a region with a step of 0 are counted in pixels.
  const struct {
    TFloat64Point From, To;
    double Length;
  } cases[] = {{{10, 10}, {40, 30}, 0.5},  {{10, 10}, {100, 10}, 0.9}, {{150, 10}, {150, 20}, 2},
               {{150, 10}, {160, 10}, 10}, {{90, 10}, {110, 10}, 20},  {{210, 10}, {210, 20}, 10},
               {{50, 90}, {50, 110}, 20},  {{150, 10}, {152, 60}, 10}, {{150, 10}, {152, 25}, 3}};
  for (const auto& [from, to, length] : cases) {
    EXPECT_NEAR(CalcLength(image, std::array{from, to}).Value, length, 1e-9)
        << from.X << ' ' << to.X;
  }
  EXPECT_FALSE(CalcLength(image, std::array{cases[3].From, cases[3].To}).IsCalibrated) << "a time";
  EXPECT_NEAR(CalcArea(image, Oval{{50, 50}, {10, 0}, {0, 10}}).Value, std::numbers::pi * 0.02,
              1e-9);
  // From 85 to 105 the oval lies in two regions, so its area is in pixels.
  EXPECT_NEAR(CalcArea(image, Oval{{95, 50}, {10, 0}, {0, 10}}).Value, std::numbers::pi * 100,
              1e-9);
  // A box of 10 by 10 pixels has 0.1 * 0.2 = 0.02 cm² where both units are centimeters. Among
  // seconds or across a border it has 100 pixels.
  for (const auto& [left, area] : {std::pair(10, 0.02), {310, 0.02}, {110, 100}, {95, 100}}) {
    const double x = left;
    const TFloat64PointArray box{{x, 10}, {x + 10, 10}, {x + 10, 20}, {x, 20}};
    EXPECT_NEAR(CalcArea(image, box).Value, area, 1e-9) << left;
  }
}

// A PET image of 4 pixels that hold 1000 and 3000.
class PETLabelTest : public ::testing::Test {
 protected:
  PETLabelTest() {
    // 70 kg and a dose of 70 MBq give 70,000 g / 70,000,000 Bq = 0.001, so 3000 Bq/mL are an
    // uptake of 3 g/mL.
    image_->PatientAttribute.PatientsWeight = 70;
    TDicomInfo tracer(image_->File(), image_->DicomInfo().FirstItem({0x0054, 0x0016}));
    tracer.SetTagFloatArray({0x0018, 0x1074}, {70e6});
    frame_->Columns = frame_->Rows = 2;
    frame_->BitsAllocated = 8;
    frame_->HighBit = 7;
    frame_->RescaleSlope = 1000;
    frame_->Pixels = {std::byte(1), std::byte(3), std::byte(1), std::byte(3)};
  }

  std::string Label(const char* units, const char* suv_type) {
    image_->ImageAttribute.Units = units;
    // The state is a new one for each call, so no uptake type remains from the call before. The
    // image is shared: factors added to it stay.
    TDicomInfo state(std::make_shared<DicomFile>(DCMNewDDO()));
    state.SetTagStr({0x3125, 0x1010}, suv_type);
    const MeasuredImage measured = StoredPresentation(state).ReadMeasuredImage(*image_, 0, frame_);
    KeptStatistics kept;
    const std::string label =
        RegionLabel(measured, TFloat64PointArray{{0, 0}, {2, 0}, {2, 2}, {0, 2}, {0, 0}}, kept);
    const std::string size = "4.00 pixels²\n8.00 pixels\n";
    EXPECT_TRUE(label.starts_with(size)) << label;
    // The check above doesn't end the test, and substr() would throw if the label were shorter
    // than the size.
    return label.substr(std::min(size.size(), label.size()));
  }

  const std::shared_ptr<TZRDicomImage> image_ = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.128"));
  const std::shared_ptr<ImageFrame> frame_ = std::make_shared<ImageFrame>();
};

TEST_F(PETLabelTest, TellsUptakeWhereItIsKnown) {
  EXPECT_EQ(Label("BQML", "SUVbw"), "SUVbw Max: 3.00 g/mL\nSUVbw Mean: 2.00 g/mL");
  EXPECT_EQ(Label("BQML", ""), "Max: 3000.00 Bq/mL\nMean: 2000.00 Bq/mL");
  EXPECT_EQ(Label("BQML", "SUVbsa"), Label("BQML", "")) << "nobody knows the height";
  EXPECT_EQ(Label("GML", "SUVbw"), "3000.00 g/mL\n2000.00 g/mL") << "they are uptake values";
  // The deviation divides by n - 1: four differences of 1000 give the root of 4,000,000 / 3, or
  // 1154.7.
  EXPECT_EQ(Label("CNTS", ""), "Mean: 2000 \nStd Dev: 1154.7 ") << "without a factor";
  EXPECT_EQ(Label("MLMING", "SUVbw"), Label("CNTS", "")) << "the flow of blood";
  // Names the owner of the private elements 10xx that follow. From here on the order of the checks
  // matters, as the factors remain in the image.
  image_->ImageAttribute.SetTagStr({0x7053, 0x0010}, "Philips PET Private Group");
  const auto add_factor = [&](int element, const char* value) {
    // The element is made with its type spelled out. The data set owns it once it is inserted.
    auto* const factor = new DcmDecimalString(DcmTag(0x7053, element, EVR_DS));
    factor->putString(value);
    image_->DicomInfo().Dataset()->insert(factor);
  };
  // Counts times 2 are Bq/mL: 3000 become 6000, and by weight and dose 6.00 g/mL.
  add_factor(0x1009, "2");
  EXPECT_EQ(Label("CNTS", ""), "Max: 6000.00 Bq/mL\nMean: 4000.00 Bq/mL");
  EXPECT_EQ(Label("CNTS", "SUVbw"), "SUVbw Max: 6.00 g/mL\nSUVbw Mean: 4.00 g/mL");
  // This factor leads straight to uptake, 3000 * 0.001 = 3, and goes before the other one.
  add_factor(0x1000, "0.001");
  EXPECT_EQ(Label("CNTS", ""), "3.00 g/mL\n2.00 g/mL");
}

TEST(Measurements, GoByTheSpacingOfTheState) {
  const auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.1"));
  image->ImageAttribute.SetTagStr({0x0028, 0x0030}, "0.4\\0.2");
  image->ImageAttribute.SetTagStr({0x0018, 0x1164}, "0.5\\0.25");
  const auto pixel_size = [&](const char* stored) {
    TDicomInfo state(std::make_shared<DicomFile>(DCMNewDDO()));
    TDicomInfo area(state.File(), state.AppendItem({0x0070, 0x005A}));
    area.SetTagStr({0x0070, 0x0101}, stored);
    return StoredPresentation(state).ReadMeasuredImage(*image, 0, nullptr).PixelSize;
  };
  // The data set has millimeters with the distance of rows first; PixelSize has centimeters with
  // the width first.
  EXPECT_EQ(pixel_size("0.8\\0.3"), TFloat64Point(0.03, 0.08)) << "somebody calibrated it";
  // A state that merely repeats the detector's spacing isn't taken for a calibration, and the
  // image's own 0.4\0.2 holds.
  EXPECT_EQ(pixel_size("0.5\\0.25"), TFloat64Point(0.02, 0.04)) << "the detector's";
  EXPECT_EQ(pixel_size(""), TFloat64Point(0.02, 0.04));
}

TEST(Measurements, ProportionsNeedNoSize) {
  const auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.1"));
  image->ImageAttribute.SetTagStr({0x0028, 0x0034}, "2\\1");  // twice as high as wide
  const MeasuredImage measured = ReadMeasuredImage(*image, 0, nullptr, {}, "");
  // The ratio of height to width is enough for angles and ratios, and the results equal those with
  // a known size. In the last line, 10 pixels across are half as long as 10 down.
  EXPECT_NEAR(CalcAngle(measured, {20, 10}, {10, 10}, {20, 20}), 63.435, 0.001);
  EXPECT_NEAR(CalcCobbAngle(measured, {{0, 0}, {10, 0}}, {{0, 0}, {10, 10}}), 63.435, 0.001);
  EXPECT_NEAR(CalcRatio(measured, {{0, 0}, {10, 0}}, {{0, 0}, {0, 10}}), 0.5, 1e-9);
}

}  // namespace
}  // namespace station
