#include "services/render/kept_image.h"

#include <cmath>

#include "imaging/read_frame.h"
#include "imaging/suv.h"
#include "imaging/window_level.h"

namespace station {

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
  a.ImageSensitivityFactor = CalcSensitivityFactor(frame, range, /*clamped=*/false);
  a.FrameNumber = number;
  a.Units = attribute.Units();
  a.SOPClassUID = image.SeriesObjectAttribute.SOPClassUID();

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

  if (const auto mapping = attribute.RealWorldValueMapping(number)) {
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
  return a;
}

std::shared_ptr<const ImageFrame> MakeKeptFrame(const KeptImage& kept, const TZRDicomImage& image,
                                                int number) {
  if (kept.Pixels.empty() || !kept.AttrInfo) return nullptr;
  const TZRCachedImageAttrInfo& a = *kept.AttrInfo;
  auto frame = std::make_shared<ImageFrame>(DescribeImageFrame(image, number));
  const bool is_possible = a.Width == frame->Columns && a.Height == frame->Rows &&
                           a.SamplesPerPixel == frame->SamplesPerPixel &&
                           (a.BitsAllocated == 8 || a.BitsAllocated == 16) && a.HighBit >= 0 &&
                           a.HighBit < a.BitsAllocated && std::isfinite(a.RescaleSlope) &&
                           std::isfinite(a.RescaleIntercept);
  if (!is_possible) return nullptr;
  frame->BitsAllocated = a.BitsAllocated;
  frame->HighBit = a.HighBit;
  frame->IsSigned = a.PixelRepresentation == 1;
  frame->RescaleSlope = a.RescaleSlope;
  frame->RescaleIntercept = a.RescaleIntercept;
  frame->BorrowedPixels = kept.Pixels;
  return frame->IsComplete() ? frame : nullptr;
}

}  // namespace station
