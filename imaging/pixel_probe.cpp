#include "imaging/pixel_probe.h"

#include <algorithm>
#include <array>
#include <charconv>

#include <boost/algorithm/string/predicate.hpp>

#include "foundation/numbers.h"
#include "imaging/modality_map.h"
#include "imaging/suv.h"
#include "imaging/window_level.h"

namespace station {
namespace {

std::string FiveDigits(double value) {
  return FloatToStrFixedFormat(value, 5);
}

std::string Hundredths(double value, const char* unit) {
  std::array<char, 320> text;  // the largest number has 309 digits
  char* end = std::to_chars(text.begin(), text.end(), value, std::chars_format::fixed, 2).ptr;
  return std::string(text.begin(), end) + unit;
}

// One of blue, green and red, or gray.
std::int32_t StoredValue(const ImageFrame& frame, TPoint point, int sample = 0) {
  const ConstImageView pixels = frame.View();
  const int place = point.X * pixels.channels + sample;
  std::int32_t value;
  if (frame.BitsAllocated == 8) {
    value = frame.IsSigned ? pixels.Row<std::int8_t>(point.Y)[place]
                           : pixels.Row<std::uint8_t>(point.Y)[place];
  } else {
    value = frame.IsSigned ? pixels.Row<std::int16_t>(point.Y)[place]
                           : pixels.Row<std::uint16_t>(point.Y)[place];
  }
  return std::clamp(value, frame.MinStored(), frame.MaxStored());
}

// The mapping takes stored values, as modality values come from them, too.
bool HasRealWorldValue(const TZRCachedImageAttrInfo& facts, std::int32_t stored) {
  return facts.RealWorldValueMappingSeqPresent && facts.IsValidRealWorldValueInterceptSlope &&
         (!facts.IsValidRealWorldFirstLastValueMapped ||
          (stored >= facts.RealWorldValueFirstValueMapped &&
           stored <= facts.RealWorldValueLastValueMapped));
}

// Units come as UCUM codes, which say some things in a way that nobody reads.
std::string RealWorldUnit(const std::string& code) {
  if (code.empty() || code == "1") return {};
  return code == "[hnsf'U]" ? " HU" : ' ' + code;
}

std::string Uptake(const TZRCachedImageAttrInfo& facts, TSUVType type, double activity) {
  const UptakeData data{.TotalDose = facts.RadionuclideTotalDose,
                        .HalfLife = facts.RadionuclideHalfLife,
                        .StartDate = facts.RadiopharmaceuticalStartDate,
                        .StartTime = facts.RadiopharmaceuticalStartTime,
                        .SeriesDate = facts.SeriesDate,
                        .SeriesTime = facts.SeriesTime,
                        .Height = facts.PatientsHeight,
                        .Weight = facts.PatientsWeight,
                        .Sex = facts.PatientsSex};
  type = KnownSUVType(type, data);
  const auto unit = facts.SeriesDateTimeOverwritten || type == TSUVType::suvtNone
                        ? std::nullopt
                        : ActivityOfSUV(type, data);
  if (!unit) return Hundredths(activity, " Bq/mL");
  const double suv = activity / *unit;
  if (type == TSUVType::suvtLbm) return "SUVlbm: " + Hundredths(suv, " g/mL");
  if (type == TSUVType::suvtBsa) return "SUVbsa: " + Hundredths(suv, " cm²/mL");
  return "SUVbw: " + Hundredths(suv, " g/mL");
}

std::string PetValue(const TZRCachedImageAttrInfo& facts, TSUVType type, double value) {
  if (facts.Units == "BQML") return Uptake(facts, type, value);
  if (facts.Units == "GML") return Hundredths(value, " g/mL");
  if (facts.Units != "CNTS") return FiveDigits(value);
  if (facts.SUVScaleFactor > 0) return Hundredths(value * facts.SUVScaleFactor, " g/mL");
  if (facts.ActivityConcentrationScaleFactor > 0) {
    return Uptake(facts, type, value * facts.ActivityConcentrationScaleFactor);
  }
  return {};
}

}  // namespace

TZRCachedImageAttrInfo DescribePixels(const TZRDicomImage& image, const ImageFrame& frame,
                                      int number, const Presentation& presentation) {
  const TZRImageAttribute& attribute = image.ImageAttribute;
  TZRCachedImageAttrInfo a;
  a.Height = frame.Rows;
  a.Width = frame.Columns;
  a.SamplesPerPixel = frame.SamplesPerPixel;
  a.BitsAllocated = frame.BitsAllocated;
  a.BitsStored = frame.HighBit + 1;
  a.HighBit = frame.HighBit;
  a.PixelRepresentation = frame.IsSigned;
  a.RescaleSlope = frame.RescaleSlope;
  a.RescaleIntercept = frame.RescaleIntercept;
  if (const TLUTSequence& lut = frame.ModalityLUT; lut.HasData()) {
    a.LUTBits = lut.LUTBits;
    a.LUTMinPixel = lut.LUTMinPixel;
    a.LUTEntries = lut.LUTEntries();
    a.LUTMinTableEntry = lut.LUTMinTableEntry;
    a.LUTMaxTableEntry = lut.LUTMaxTableEntry;
  }
  a.WindowWidth = presentation.WindowWidth;
  a.WindowCenter = presentation.WindowCenter;
  a.VOILUTFunction = presentation.VOILUTFunction;
  const ValueRange range = GetMinMaxPValue(frame);
  a.ValidMinMaxPixelValue = true;
  a.MinPixelValue = range.Min;
  a.MaxPixelValue = range.Max;
  a.FrameNumber = number;
  a.SOPClassUID = image.SeriesObjectAttribute.SOPClassUID();
  const bool is_pet = a.SOPClassUID == "1.2.840.10008.5.1.4.1.1.128";
  // Front ends go on with it when the window has changed: some devices write far too wide ones.
  a.ImageSensitivityFactor =
      CalcSensitivityFactor(frame, range, is_pet ? a.WindowWidth : 0, /*clamped=*/false);
  a.Units = is_pet ? attribute.Units() : attribute.RescaleType(number);

  const UptakeData uptake = ReadUptakeData(image);
  a.PatientsHeight = uptake.Height;
  a.PatientsWeight = uptake.Weight;
  a.PatientsSex = uptake.Sex;
  a.RadionuclideTotalDose = uptake.TotalDose;
  a.RadionuclideHalfLife = uptake.HalfLife;
  a.RadiopharmaceuticalStartDate = uptake.StartDate;
  a.RadiopharmaceuticalStartTime = uptake.StartTime;
  a.SeriesDate = uptake.SeriesDate;
  a.SeriesTime = uptake.SeriesTime;
  a.SeriesDateTimeOverwritten = uptake.SeriesDateTimeOverwritten;
  a.AcquisitionDate = image.SeriesObjectAttribute.AcquisitionDate();
  a.AcquisitionTime = image.SeriesObjectAttribute.AcquisitionTime();
  a.SUVScaleFactor = attribute.SUVScaleFactor();
  a.ActivityConcentrationScaleFactor = attribute.ActivityConcentrationScaleFactor();
  a.GEScanDateTime = attribute.GEScanDateTime();

  // Larger samples were brought into 16 bits, which the mapping doesn't know.
  const auto mapping = attribute.RealWorldValueMapping(number);
  if (mapping && attribute.BitsAllocated() <= 16) {
    a.RealWorldValueMappingSeqPresent = true;
    a.RealWorldValueMeasurementUnitCode = mapping->MeasurementUnitCode;
    if (const auto& line = mapping->SlopeAndIntercept) {
      a.IsValidRealWorldValueInterceptSlope = true;
      a.RealWorldValueSlope = line->Slope;
      a.RealWorldValueIntercept = line->Intercept;
    }
    if (const auto& mapped = mapping->FirstAndLastValueMapped) {
      a.IsValidRealWorldFirstLastValueMapped = true;
      a.RealWorldValueFirstValueMapped = mapped->first;
      a.RealWorldValueLastValueMapped = mapped->second;
    }
  }
  if (const double dose = attribute.DoseByValue(); dose > 0) {
    a.RealWorldValueMappingSeqPresent = a.IsValidRealWorldValueInterceptSlope = true;
    a.RealWorldValueMeasurementUnitCode = "Gy";
    a.RealWorldValueSlope = dose * frame.RescaleSlope;
    a.RealWorldValueIntercept = dose * frame.RescaleIntercept;
  }
  return a;
}

std::string PixelValueToStr(const ImageFrame& frame, const TZRCachedImageAttrInfo& facts,
                            TPoint point, TSUVType suv_type, bool prefers_real_world_values) {
  if (point.X < 0 || point.Y < 0 || point.X >= frame.Columns || point.Y >= frame.Rows) return {};
  const bool is_pet = facts.SOPClassUID == "1.2.840.10008.5.1.4.1.1.128";
  const bool is_ct = facts.SOPClassUID == "1.2.840.10008.5.1.4.1.1.2";
  std::string unit = facts.Units == "US" ? "" : facts.Units;  // unspecified
  if (unit.empty() && is_ct) unit = "HU";
  if (!unit.empty()) unit.insert(0, 1, ' ');

  if (frame.SamplesPerPixel == 3) {
    const auto sample = [&](int i) { return FiveDigits(StoredValue(frame, point, i)); };
    return sample(2) + ", " + sample(1) + ", " + sample(0) + unit;
  }
  const std::int32_t stored = StoredValue(frame, point);
  const std::string& real_unit = facts.RealWorldValueMeasurementUnitCode;
  const bool is_dose = real_unit == "Gy";  // whose values mean nothing themselves
  // Some scanners map the activity, which isn't the uptake that the user asks for.
  const bool has_uptake = facts.Units == "BQML" || facts.SUVScaleFactor > 0 ||
                          facts.ActivityConcentrationScaleFactor > 0;
  const bool lacks_uptake =
      has_uptake && suv_type != TSUVType::suvtNone && boost::istarts_with(real_unit, "Bq");
  if ((prefers_real_world_values || is_dose) && HasRealWorldValue(facts, stored) &&
      !(is_pet && (real_unit.empty() || lacks_uptake))) {
    return FiveDigits(stored * facts.RealWorldValueSlope + facts.RealWorldValueIntercept) +
           RealWorldUnit(real_unit);
  }
  double value = ModalityMap(frame)(stored);
  if (is_pet || facts.Units == "BQML") value = std::max(value, 0.0);  // noise
  if (is_pet) return PetValue(facts, suv_type, value);
  if (facts.Units == "OD") value /= 1000;
  return FiveDigits(value) + unit;
}

}  // namespace station
