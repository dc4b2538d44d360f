/*
 * Checks how much activity per millilitre counts as one unit of SUV. The first test fills an
 * `UptakeData` by hand for `ActivityOfSUV`; the others write such facts into the tags of an empty
 * PET image, from which `ReadUptakeData` and `ValueOfSUV` take them. Wherever a factor for
 * becquerels is expected from an image, dose, half-life and weight are the same, so that 1000
 * means one half-life of decay and 2000 means none.
 */
#include "imaging/suv.h"

#include <gtest/gtest.h>

#include "dicom/factory.h"

namespace station {
namespace {

TEST(SUV, ActivityByWhatIsKnownOfTheBody) {
  // From 23:30 to 00:30 on the next day is 3600 s, one half-life, so 70e6 of the 140e6 Bq are
  // left. Spread over 70 kg, or 70,000 g, that is 1000.
  UptakeData data{.TotalDose = 140e6,
                  .HalfLife = 3600,
                  .StartDate = "20240201",
                  .StartTime = "233000",
                  .SeriesDate = "20240202",
                  .SeriesTime = "003000",
                  .Height = 170,
                  .Weight = 70,
                  .Sex = "F"};
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBw, data), 1000, 0.01) << "one half-life later";
  // A woman's lean mass is 1.07 * 70 - 148 * (70 / 170)^2 = 74.9 - 25.09 = 49.81 kg, which gives
  // about 1405.
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtLbm, data), 70e6 / (1.07 * 70 - 25.09) / 1000, 1);
  // Her body surface is 1.81 square metres, or 18,100 square centimetres, which gives about 3867.
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBsa, data), 70e6 / 1.81 / 10000, 10);
  // The fraction and the offset from UTC must not move the start: it still counts as 23:30.
  data.StartTime = "233000.0+0100";
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBw, data), 1000, 0.01) << "from a date-time";

  data.Sex = "O";
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtLbm, data), 1000, 0.01) << "by weight";
  data.Sex = "F";
  // Height is a divisor in the formula for lean mass, so zero has to lead to the plain weight as
  // well.
  data.Height = 0;
  EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtLbm, data), 1000, 0.01) << "by weight";
  for (const char* unknown : {"noon", ""}) {
    // With no readable start the whole dose counts: 140e6 / 70,000 = 2000.
    data.StartTime = unknown;
    EXPECT_NEAR(*ActivityOfSUV(TSUVType::suvtBw, data), 2000, 0.01) << "without decay";
  }
  // Weight is the divisor here, and nothing can replace it: the result is empty, not infinite.
  data.Weight = 0;
  EXPECT_FALSE(ActivityOfSUV(TSUVType::suvtBw, data));
}

// 140 MBq of a tracer that is half gone after an hour, for 70 kg.
TEST(SUV, GoesByTheTimesThatMakersTell) {
  // Only the time of the injection is given, so its day has to be inferred: 23:30 before a scan at
  // 00:30 belongs to the day before, while 11:00:30 in a scan begun at 11:00:00 must not, or
  // nearly 24 half-lives would count. With "NONE" decay runs up to the acquisition at 11:00; up to
  // 10:30 it would give 1414.
  const struct {
    const char *name, *given, *begun, *acquired, *correction;
    double activity;
  } cases[] = {
      {"an hour later", "100000", "110000", "110000", "START", 1000},
      {"with fractions", "100000", "110000.00", "110000", "START", 1000},
      {"after midnight", "233000", "003000", "003000", "START", 1000},
      {"during the scan", "110030", "110000", "110000", "START", 2000},
      {"as of the scan", "100000", "103000", "110000", "NONE", 1000},
      {"as of the injection", "100000", "110000", "110000", "ADMIN", 2000},
  };
  for (const auto& c : cases) {
    const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
        CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.128"));
    TDicomInfo tracer(image->File(), image->DicomInfo().FirstItem({0x0054, 0x0016}));
    tracer.SetTagFloatArray({0x0018, 0x1074}, {140e6});
    tracer.SetTagFloatArray({0x0018, 0x1075}, {3600});
    tracer.SetTagStr({0x0018, 0x1072}, c.given);
    image->PatientAttribute.PatientsWeight = 70;
    image->SeriesAttribute.SeriesDate = "20240202";
    image->SeriesObjectAttribute.AcquisitionDate = "20240202";
    image->SeriesAttribute.SeriesTime = c.begun;
    image->SeriesObjectAttribute.AcquisitionTime = c.acquired;
    image->ImageAttribute.DecayCorrection = c.correction;
    image->ImageAttribute.Units = "BQML";
    // A series that begins with its acquisition, or before it, keeps its own time.
    EXPECT_FALSE(ReadUptakeData(*image).SeriesDateTimeOverwritten) << c.name;
    EXPECT_NEAR(ValueOfSUV(TSUVType::suvtBw, *image).value_or(0), c.activity, c.activity * 0.01)
        << c.name;
    image->ImageAttribute.Units = "GML";
    EXPECT_EQ(ValueOfSUV(TSUVType::suvtBw, *image), 1) << "they are uptake values already";
    image->ImageAttribute.Units = "MLMING";
    EXPECT_FALSE(ValueOfSUV(TSUVType::suvtBw, *image)) << "they are the flow of blood";
  }
}

TEST(SUV, KnowsTheUnitsInWhichDevicesTellHeightAndDose) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.128"));
  TDicomInfo tracer(image->File(), image->DicomInfo().FirstItem({0x0054, 0x0016}));
  // The same dose in Bq and in MBq: 350 is far too little for Bq and is multiplied by 1e6.
  for (const char* dose : {"350000000", "350"}) {
    tracer.SetTagStr({0x0018, 0x1074}, dose);
    EXPECT_EQ(ReadUptakeData(*image).TotalDose, 350e6) << dose;
  }
  // Likewise 1.7 is taken for metres and becomes 170 cm.
  for (const char* height : {"1.7", "170"}) {
    image->PatientAttribute.SetTagStr({0x0010, 0x1020}, height);
    EXPECT_EQ(ReadUptakeData(*image).Height, 170) << height;
  }
}

// Reformatted on the next day: its window must not count with what was left of the tracer by then.
TEST(SUV, AWindowGoesByTheScanWhereTheSeriesWasMadeLater) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.128"));
  TDicomInfo tracer(image->File(), image->DicomInfo().FirstItem({0x0054, 0x0016}));
  tracer.SetTagFloatArray({0x0018, 0x1074}, {140e6});
  tracer.SetTagFloatArray({0x0018, 0x1075}, {3600});
  tracer.SetTagStr({0x0018, 0x1072}, "100000");
  image->PatientAttribute.PatientsWeight = 70;
  image->SeriesObjectAttribute.AcquisitionDate = "20240201";
  image->SeriesObjectAttribute.AcquisitionTime = "110000";
  // Counted up to this time, 23 half-lives would have passed and the factor would be close to 0.
  // An hour up to the acquisition gives 1000.
  image->SeriesAttribute.SeriesDate = "20240202";
  image->SeriesAttribute.SeriesTime = "090000";
  image->ImageAttribute.Units = "BQML";
  EXPECT_TRUE(ReadUptakeData(*image).SeriesDateTimeOverwritten);
  EXPECT_NEAR(ValueOfSUV(TSUVType::suvtBw, *image).value_or(0), 1000, 1);
}

TEST(SUV, IsUnknownWhereTheSeriesMayHaveBegunAtAnotherTime) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(
      CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.128"));
  image->SeriesAttribute.SeriesDate = "20240202";
  image->SeriesAttribute.SeriesTime = "110000";
  // An acquisition on an earlier day sets the flag, and so does a missing date, which leaves
  // nothing to compare the series with.
  for (const char* acquired : {"20240201", ""}) {
    image->SeriesObjectAttribute.AcquisitionDate = acquired;
    EXPECT_TRUE(ReadUptakeData(*image).SeriesDateTimeOverwritten) << acquired;
  }
}

}  // namespace
}  // namespace station
