/*
 * Checks the text that PixelValueToStr gives for a single pixel: the number, its unit and, for
 * PET, the uptake. Row builds a one-line frame in memory and Probe reads one column of it, so each
 * expectation depends only on the frame and the facts set above it. The tests change those facts
 * step by step, so the order of statements matters. The last test instead gets its facts from a
 * DICOM object through DescribePixels.
 */
#include "imaging/pixel_probe.h"

#include <gtest/gtest.h>

#include <cstring>

#include "dicom/factory.h"

namespace station {
namespace {

constexpr char kCT[] = "1.2.840.10008.5.1.4.1.1.2", kPET[] = "1.2.840.10008.5.1.4.1.1.128";

// The sample type sets the bit depth and signedness, and the sample count sets the width: six
// bytes at three samples per pixel make two columns. Rescale fields keep their defaults until a
// test sets them.
template <class Sample>
ImageFrame Row(std::vector<Sample> samples, int samples_per_pixel = 1) {
  ImageFrame frame{.Columns = int(samples.size()) / samples_per_pixel,
                   .Rows = 1,
                   .SamplesPerPixel = samples_per_pixel,
                   .BitsAllocated = 8 * sizeof(Sample),
                   .HighBit = 8 * sizeof(Sample) - 1,
                   .IsSigned = std::is_signed_v<Sample>};
  frame.Pixels.resize(samples.size() * sizeof(Sample));
  std::memcpy(frame.Pixels.data(), samples.data(), frame.Pixels.size());
  return frame;
}

// Real-world values are preferred here; a test that needs them off calls PixelValueToStr directly.
std::string Probe(const ImageFrame& frame, const TZRCachedImageAttrInfo& facts, int x = 0,
                  TSUVType type = TSUVType::suvtNone) {
  return PixelValueToStr(frame, facts, {x, 0}, type, /*prefers_real_world_values=*/true);
}

TEST(PixelProbe, TellsValuesWithTheirUnit) {
  ImageFrame ct = Row<std::int16_t>({0, 1064, -5});
  ct.RescaleIntercept = -1024;
  TZRCachedImageAttrInfo facts;
  facts.SOPClassUID = kCT;
  // A CT still reads in HU despite this unit.
  facts.Units = "US";
  EXPECT_EQ(Probe(ct, facts, 0), "-1024 HU");
  EXPECT_EQ(Probe(ct, facts, 1), "40 HU");
  EXPECT_EQ(Probe(ct, facts, 2), "-1029 HU");
  // Columns 3 and -1 lie outside the three-pixel row and give an empty text.
  EXPECT_EQ(Probe(ct, facts, 3), "");
  EXPECT_EQ(Probe(ct, facts, -1), "");

  ImageFrame film = Row<std::uint8_t>({200});
  // Six stored bits hold at most 63, so 200 is clamped to 63; masking would have given 8.
  film.HighBit = 5;
  facts = {};
  EXPECT_EQ(Probe(film, facts), "63") << "bits above the stored ones";
  // The table starts at 60, so 63 picks its fourth entry, 1250, which reads as 1.25 OD after
  // division by 1000.
  film.ModalityLUT = {60, 16, {100, 200, 300, 1250}};
  facts.Units = "OD";
  EXPECT_EQ(Probe(film, facts), "1.25 OD");

  // Colour samples are told in reverse order of storage.
  EXPECT_EQ(Probe(Row<std::uint8_t>({1, 2, 3, 40, 50, 60}, 3), {}, 1), "60, 50, 40");
}

TEST(PixelProbe, RealWorldValuesComeFromStoredOnes) {
  ImageFrame ct = Row<std::uint16_t>({1064, 3000});
  ct.RescaleIntercept = -1024;
  TZRCachedImageAttrInfo facts;
  facts.SOPClassUID = kCT;
  facts.RealWorldValueMappingSeqPresent = facts.IsValidRealWorldValueInterceptSlope = true;
  facts.IsValidRealWorldFirstLastValueMapped = true;
  facts.RealWorldValueLastValueMapped = 2000;
  facts.RealWorldValueSlope = 0.5;
  facts.RealWorldValueMeasurementUnitCode = "mg/cm3";
  // The mapping takes the stored 1064, not the rescaled 40: 1064 * 0.5 = 532.
  EXPECT_EQ(Probe(ct, facts, 0), "532 mg/cm3");
  // 3000 is above the last mapped value, 2000, so the rescaled 3000 - 1024 is told instead.
  EXPECT_EQ(Probe(ct, facts, 1), "1976 HU") << "not mapped";
  EXPECT_EQ(PixelValueToStr(ct, facts, {0, 0}, TSUVType::suvtNone, false), "40 HU");
  facts.RealWorldValueMeasurementUnitCode = "1";
  EXPECT_EQ(Probe(ct, facts, 0), "532") << "a ratio, say";
  facts.RealWorldValueMeasurementUnitCode = "[hnsf'U]";
  EXPECT_EQ(Probe(ct, facts, 0), "532 HU");
}

TEST(PixelProbe, TellsTheUptakeWhereTheDataAllowIt) {
  ImageFrame pet = Row<std::int16_t>({5000, -20});
  TZRCachedImageAttrInfo facts;
  facts.SOPClassUID = kPET;
  facts.Units = "BQML";
  facts.RadionuclideTotalDose = 70e6;
  facts.PatientsWeight = 70;
  EXPECT_EQ(Probe(pet, facts), "5000.00 Bq/mL");
  // Negative activity is shown as zero.
  EXPECT_EQ(Probe(pet, facts, 1), "0.00 Bq/mL");
  // 5000 Bq/mL * 70000 g / 70e6 Bq = 5.
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBw), "SUVbw: 5.00 g/mL");
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBsa), "SUVbw: 5.00 g/mL") << "the height is unknown";
  facts.PatientsHeight = 170;
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBsa), "SUVbsa: 1.29 cm²/mL");
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtLbm), "SUVbw: 5.00 g/mL") << "the sex is unknown";

  TZRCachedImageAttrInfo mapped = facts;
  mapped.RealWorldValueMappingSeqPresent = mapped.IsValidRealWorldValueInterceptSlope = true;
  mapped.RealWorldValueSlope = 2;
  mapped.RealWorldValueMeasurementUnitCode = "Bq/ml";
  EXPECT_EQ(Probe(pet, mapped), "10000 Bq/ml");
  // The uptake uses the rescaled 5000, not the mapped 10000, which would give 10.00.
  EXPECT_EQ(Probe(pet, mapped, 0, TSUVType::suvtBw), "SUVbw: 5.00 g/mL");
  mapped.RealWorldValueMeasurementUnitCode = "g/ml{SUVbw}";
  EXPECT_EQ(Probe(pet, mapped, 0, TSUVType::suvtBw), "10000 g/ml{SUVbw}") << "an uptake itself";

  // With this flag set, or without a weight, the uptake falls back to plain activity.
  facts.SeriesDateTimeOverwritten = true;
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBw), "5000.00 Bq/mL");
  facts.SeriesDateTimeOverwritten = false;
  facts.PatientsWeight = 0;
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBw), "5000.00 Bq/mL");

  facts.Units = "CNTS";
  // Counts have no told value until a scale factor turns them into activity.
  EXPECT_EQ(Probe(pet, facts), "");
  facts.ActivityConcentrationScaleFactor = 2;
  EXPECT_EQ(Probe(pet, facts), "10000.00 Bq/mL");
  facts.PatientsWeight = 70;
  EXPECT_EQ(Probe(pet, facts, 0, TSUVType::suvtBw), "SUVbw: 10.00 g/mL");
  facts.SUVScaleFactor = 0.001;
  // The uptake factor wins over the activity factor, even when no uptake type is asked for: 5000 *
  // 0.001 = 5.
  EXPECT_EQ(Probe(pet, facts), "5.00 g/mL");
  mapped.Units = "CNTS";
  mapped.RealWorldValueMeasurementUnitCode = "Bq/ml";
  mapped.ActivityConcentrationScaleFactor = 2;
  EXPECT_EQ(Probe(pet, mapped, 0, TSUVType::suvtBw), "SUVbw: 10.00 g/mL");
  mapped.SUVScaleFactor = 0.001;
  EXPECT_EQ(Probe(pet, mapped, 0, TSUVType::suvtBw), "5.00 g/mL");
}

TEST(PixelProbe, TellsADoseInGray) {
  const auto plan =
      std::dynamic_pointer_cast<TZRDicomImage>(CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.7"));
  plan->DicomInfo().SetTagStr({0x3004, 0x0002}, "GY");
  plan->DicomInfo().SetTagStr({0x3004, 0x000E}, "1.5e-7");
  ImageFrame dose = Row<std::uint16_t>({3000});
  dose.RescaleSlope = 1e5;  // 32 bits in 16
  const TZRCachedImageAttrInfo facts = DescribePixels(*plan, dose, 0, {});
  // 3000 * 1e5 * 1.5e-7 = 45, so both the frame's slope and the object's dose scaling apply.
  EXPECT_EQ(PixelValueToStr(dose, facts, {0, 0}, TSUVType::suvtNone, false), "45 Gy");
}

}  // namespace
}  // namespace station
