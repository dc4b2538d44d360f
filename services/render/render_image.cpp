#include "services/render/render_image.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include <boost/algorithm/string/predicate.hpp>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_dates.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/config/system_settings.h"
#include "imaging/auto_window.h"
#include "imaging/presentation_entity.h"
#include "imaging/read_frame.h"
#include "imaging/window_level.h"
#include "platform/jpeg_encoder.h"
#include "platform/local_memory.h"
#include "services/render/frame_store.h"

namespace station {
namespace {

// Nobody looks at more, and a request must not ask for all memory.
constexpr int kLargestPicture = 16384;

bool IsNuclearMedicine(const std::string& modality) {
  return modality == "NM" || modality == "PT" || modality == "PET";
}

RenderOptions OptionsFromSettings() {
  auto& config = Configuration();
  RenderOptions options;
  options.Palette.FixNonLinearVOILUT = config.System().FixNonLinearVOILUT.GetValue();
  options.Palette.AutoApplySIGMOIDForGEMammo = config.Dicom().AutoApplySIGMOIDForGEMammo.GetValue();
  options.Palette.ValidateWindowLevel = config.Dicom().ValidateWindowLevel.GetValue();
  options.Interpolate = CheckInterpolation(config.Drawing().Interpolate().GetValue());
  return options;
}

void ListWindows(const TZRImageAttribute& image, int frame, TVOILUTInfoArray& windows) {
  const auto centers = image.WindowCenter(frame), widths = image.WindowWidth(frame);
  const auto names = image.WindowExplanation();
  const std::size_t count = std::min(centers.size(), widths.size());
  for (std::size_t i = 0; i < count; ++i) {
    TVOILUTInfo& window = windows.Add();
    window.WindowCenter = centers[i];
    window.WindowWidth = widths[i];
    if (i < names.size()) {
      window.DisplayName = names[i];
    } else {
      window.DisplayName = "Default Window";
      if (names.size() + 1 < count)
        window.DisplayName += ' ' + std::to_string(i - names.size() + 1);
    }
  }
}

void ListUSRegions(const TDicomInfo& dataset, TUSRegionCalibrationInfoArray& regions) {
  for (std::uint32_t i = 0; DcmItem* item = dataset.GetTagSQ({0x0018, 0x6011}, i); ++i) {
    const TDicomInfo source(dataset.File(), item);
    const auto number = [&](std::uint16_t element) {
      std::uint32_t value = 0;
      if (!DCMReadTagUint32(item, 0x0018, element, &value))
        value = source.GetTagUint16({0x0018, element});
      return static_cast<std::int32_t>(value);
    };
    TUSRegionCalibrationInfo& region = regions.Add();
    region.RegionSpatialFormat = number(0x6012);
    region.RegionDataType = number(0x6014);
    region.RegionFlags = number(0x6016);
    region.RegionLocationMinX0 = number(0x6018);
    region.RegionLocationMinY0 = number(0x601A);
    region.RegionLocationMaxX1 = number(0x601C);
    region.RegionLocationMaxY1 = number(0x601E);
    region.PhysicalUnitsXDirection = number(0x6024);
    region.PhysicalUnitsYDirection = number(0x6026);
    region.PhysicalDeltaX = source.GetTagFloat({0x0018, 0x602C});
    region.PhysicalDeltaY = source.GetTagFloat({0x0018, 0x602E});
  }
}

// Never larger than the image, in its proportions.
TPoint OutputSize(const TImageRequestInfo& request, TPoint native) {
  if (request.ImageWidth == -1 || request.ImageHeight == -1) return native;
  if (request.IsThumbnail) {
    return {std::clamp(request.ImageWidth, 1, kLargestPicture),
            std::clamp(request.ImageHeight, 1, kLargestPicture)};
  }
  const auto within = [](int wanted, int natural) {
    return wanted < 1 || wanted > natural ? natural : wanted;
  };
  TPoint size{within(request.ImageWidth, native.X), within(request.ImageHeight, native.Y)};
  const double aspect = double(native.X) / native.Y;
  if (double(size.Y) / native.Y > double(size.X) / native.X) {
    size.Y = static_cast<int>(std::max(1L, std::lrint(size.X / aspect)));
  } else {
    size.X = static_cast<int>(std::max(1L, std::lrint(size.Y * aspect)));
  }
  return size;
}

// Which window the request asks for; the presentation has that of the image.
void ChooseWindow(const TImageRequestInfo& request, const ImageFrame& frame,
                  const std::string& modality, Presentation& presentation) {
  const WindowLimits limits = GetWindowLimits(frame);
  const auto set = [&](const WindowLevel& window) {
    presentation.WindowWidth = window.Width;
    presentation.WindowCenter = window.Center;
    presentation.VOILUT = {};
  };
  const auto whole_range = [&] {
    const ValueRange range = GetMinMaxPValue(frame);
    set({range.Max - range.Min, (range.Min + range.Max) / 2});
  };

  if (request.UseDefaultWindowLevelValues && !request.ApplyWLPreset) {
    if (presentation.VOILUT.HasData()) return;
    if (presentation.WindowWidth <= 0) return whole_range();
    return set(ValidateWindowWidthAndCenter(
        limits, {presentation.WindowWidth, presentation.WindowCenter}, request.ClampMode));
  }
  if (request.ApplyDefaultPreset) {
    if (!boost::iequals(request.DefaultPresetName, "auto")) return;  // "default" is what there is
    const bool process_mg = Configuration().System().ProcessMGSpecific.GetValue();
    if (const auto found = FindAutoWindow(frame, modality, presentation.Inverse, process_mg))
      set(*found);
    return;
  }
  WindowLevel wanted{request.WindowWidth, request.WindowCenter};
  if (request.ApplyWLPreset && IsNuclearMedicine(modality)) wanted.Center += wanted.Width / 2;
  set(ValidateWindowWidthAndCenter(limits, wanted, request.ClampMode));
}

// A part of the image, given in fractions of it or as a rectangle of the picture shown before.
void Zoom(const TImageRequestInfo& request, const ImageFrame& frame, const OutputArea& output,
          Presentation& presentation) {
  const TZRFloatRect& zoom = *request.ZoomRect;
  TFloat64Rect area(zoom.Left, zoom.Top, zoom.Right, zoom.Bottom);
  if (area.IsEmpty()) return;
  if (request.ViewportRegion) {
    const auto geometry = ComputeGeometry(frame.Columns, frame.Rows, presentation, output);
    if (geometry.IsWarped) return;
    area = OutputToImage(geometry, frame.Columns, frame.Rows, area);
  } else {
    area = {area.Left * frame.Columns, area.Top * frame.Rows, area.Right * frame.Columns,
            area.Bottom * frame.Rows};
  }
  constexpr double kSmallest = 8;
  if (area.Right - area.Left >= kSmallest && area.Bottom - area.Top >= kSmallest) {
    presentation.DisplayedArea = area;
  }
}

std::int64_t HandOut(const void* bytes, std::size_t size) {
  void* block = AllocateLocal(size);
  if (!block) throw std::bad_alloc();
  std::memcpy(block, bytes, size);
  return reinterpret_cast<std::intptr_t>(block);
}

void DescribePixels(const TZRDicomImage& image, const ImageFrame& frame, int number,
                    const Presentation& presentation, bool clamped, TZRCachedImageInfo& info) {
  const TZRImageAttribute& attribute = image.ImageAttribute;
  info.PixelDataSize = frame.Pixels.size();
  info.PixelDataPtr = HandOut(frame.Pixels.data(), frame.Pixels.size());
  TZRCachedImageAttrInfo& a = *info.AttrInfo;
  if (frame.ModalityLUT.HasData()) {
    const TLUTSequence& lut = frame.ModalityLUT;
    info.LUTDataSize = lut.Entries().size() * 2;
    info.LUTDataPtr = HandOut(lut.Entries().data(), info.LUTDataSize);
    a.LUTBits = lut.LUTBits;
    a.LUTMinPixel = lut.LUTMinPixel;
    a.LUTEntries = lut.LUTEntries();
    a.LUTMinTableEntry = lut.LUTMinTableEntry;
    a.LUTMaxTableEntry = lut.LUTMaxTableEntry;
  }
  a.Height = frame.Rows;
  a.Width = frame.Columns;
  a.WindowWidth = presentation.WindowWidth;
  a.WindowCenter = presentation.WindowCenter;
  a.VOILUTFunction = presentation.VOILUTFunction;
  const ValueRange range = GetMinMaxPValue(frame);
  a.ValidMinMaxPixelValue = true;
  a.MinPixelValue = range.Min;
  a.MaxPixelValue = range.Max;
  a.ImageSensitivityFactor = CalcSensitivityFactor(frame, range, clamped);
  a.PixelRepresentation = attribute.PixelRepresentation();
  a.SamplesPerPixel = frame.SamplesPerPixel;
  a.BitsAllocated = frame.BitsAllocated;
  a.BitsStored = attribute.BitsStored();
  a.HighBit = frame.HighBit;
  a.RescaleSlope = frame.RescaleSlope;
  a.RescaleIntercept = frame.RescaleIntercept;
  a.FrameNumber = number;
  a.Units = attribute.Units();
  a.SOPClassUID = image.SeriesObjectAttribute.SOPClassUID();
  a.PatientsHeight = image.PatientAttribute.PatientsSize();
  a.PatientsWeight = image.PatientAttribute.PatientsWeight();
  a.PatientsSex = image.PatientAttribute.PatientsSex();
  a.AcquisitionDate = image.SeriesObjectAttribute.AcquisitionDate();
  a.AcquisitionTime = image.SeriesObjectAttribute.AcquisitionTime();
  a.SeriesDate = image.SeriesObjectAttribute.SeriesDate();
  a.SeriesTime = image.SeriesObjectAttribute.SeriesTime();
  a.SUVScaleFactor = attribute.SUVScaleFactor();
  a.ActivityConcentrationScaleFactor = attribute.ActivityConcentrationScaleFactor();
  a.GEScanDateTime = attribute.GEScanDateTime();

  const TDicomInfo tracer(image.File(), attribute.GetTagSQ({0x0054, 0x0016}));
  a.RadionuclideTotalDose = tracer.GetTagFloat({0x0018, 0x1074});
  a.RadionuclideHalfLife = tracer.GetTagFloat({0x0018, 0x1075});
  std::string start = tracer.GetTagStr({0x0018, 0x1078});
  if (start.empty()) start = attribute.GEAdminDateTime();
  a.RadiopharmaceuticalStartDate = start.empty() ? a.SeriesDate : GetDicomDTDatePart(start);
  a.RadiopharmaceuticalStartTime =
      start.empty() ? tracer.GetTagStr({0x0018, 0x1072}) : GetDicomDTTimePart(start);

  // A series that seems to begin after its images was moved to another time.
  if (std::pair(a.AcquisitionDate, a.AcquisitionTime) < std::pair(a.SeriesDate, a.SeriesTime)) {
    if (a.GEScanDateTime.empty()) {
      a.SeriesDateTimeOverwritten = true;
    } else {
      a.SeriesDate = GetDicomDTDatePart(a.GEScanDateTime);
      a.SeriesTime = GetDicomDTTimePart(a.GEScanDateTime);
    }
  }
}

}  // namespace

void RenderImage(const LoadedImage& loaded, const TImageRequestInfo& request, bool wants_pixels,
                 bool wants_headers, RenderedImage& result) {
  TZRDicomImage& image = *loaded.Image;
  const TZRImageAttribute& attribute = image.ImageAttribute;
  const int number = request.ImageFrameNumber;
  const std::string modality = image.SeriesAttribute.Modality();

  result.IsCineLoopImage = attribute.IsCineLoopImage();
  result.CineDuration = attribute.CineDuration();
  result.ImageRequestOutInfo.OriginalImageLossy = image.SeriesObjectAttribute.OriginalIsLossy();
  const Float64Pair spacing = attribute.PixelSpacing(number);
  result.PresentationPixelSpacingX = spacing.Column;
  result.PresentationPixelSpacingY = spacing.Row;
  ListWindows(attribute, number, result.VOILUTInfoList);
  if (request.GenerateUSRegionList)
    ListUSRegions(image.DicomInfo(), result.USRegionCalibrationList);

  const auto frame =
      GlobalFrameStore().Get(loaded.Path, number, [&] { return ReadImageFrame(image, number); });

  Presentation presentation = DefaultPresentation(image, number);
  presentation.AspectRatio = 1;  // the front end reckons with the image's own pixels
  presentation.RotationAngle = request.RotationAngle;
  presentation.HFlip = request.HFlip;
  presentation.ClampedWindow = request.ClampMode;
  if (request.ApplySigmoid) presentation.VOILUTFunction = "SIGMOID";
  if (request.Invert) presentation.Inverse = !presentation.Inverse;
  if (IsNuclearMedicine(modality)) presentation.ColorMappingPalette = loaded.ColorMap;
  if (request.DoCacheImageOutput) ChooseWindow(request, *frame, modality, presentation);

  const TPoint size = OutputSize(request, NativeSize(frame->Columns, frame->Rows, presentation));
  const OutputArea output{size.X, size.Y};
  if (!request.IsThumbnail) Zoom(request, *frame, output, presentation);

  TZRPresentationEntity entity(frame, OptionsFromSettings());
  const Bitmap bitmap = entity.RenderBitmap(presentation, output);
  const int quality = request.ImageQuality >= 1 && request.ImageQuality <= 100
                          ? request.ImageQuality
                          : Configuration().Compression().JPEGQuality.GetValue();
  result.ImageData = Binary(CompressJpeg(bitmap, quality));

  result.WindowWidth = presentation.WindowWidth;
  result.WindowCenter = presentation.WindowCenter;
  result.ImageScaleX = entity.Geometry().ScaleX;
  result.ImageScaleY = entity.Geometry().ScaleY;
  result.ImageRequestOutInfo.ImageWidth = size.X;
  result.ImageRequestOutInfo.ImageHeight = size.Y;
  result.ImageRequestOutInfo.RotationAngle = presentation.RotationAngle;
  result.ImageRequestOutInfo.HFlip = presentation.HFlip;

  const double uncompressed = 3.0 * size.X * size.Y;
  double ratio = std::ceil(uncompressed / result.ImageData.size());
  if (IsLossyTransferSyntax(image.TransferSyntax())) {
    ratio = std::max(ratio, image.SeriesObjectAttribute.LossyImageCompressionRatio());
  }
  result.ImageLossyRatio = static_cast<std::int32_t>(ratio);

  if (wants_pixels) {
    DescribePixels(image, *frame, number, presentation, request.ClampMode, *result.CachedImageInfo);
  }
  if (wants_headers) {
    const std::vector<std::byte> header = image.HeaderToBytes();
    result.DicomHeader->ImageHeaderPtr = HandOut(header.data(), header.size());
    result.DicomHeader->ImageHeaderSize = header.size();
  }
}

}  // namespace station
