#include "services/images/render_image.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/sop_classes.h"
#include "dicom/image/ultrasound.h"
#include "dicom/modules/references.h"
#include "dicom/pstate/presentation_state.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/picture/mammography.h"
#include "imaging/picture/overlays.h"
#include "imaging/pixel_probe.h"
#include "imaging/read_frame.h"
#include "imaging/stored_presentation.h"
#include "imaging/suv.h"
#include "platform/jpeg_encoder.h"
#include "platform/png_encoder.h"
#include "services/images/frame_store.h"
#include "services/images/text_list.h"
#include "services/images/window_choice.h"

namespace station {
namespace {

// Nobody looks at more, and a request must not ask for all memory.
constexpr int kLargestPicture = 16384;

bool IsVideo(const TZRDicomImage& image) {
  return IsVideoTransferSyntax(image.TransferSyntax());
}

// An image without a window offers the one in which it is shown.
void ListWindows(const TZRImageAttribute& image, int number, const ImageFrame& frame,
                 TVOILUTInfoArray& windows) {
  const auto centers = image.WindowCenter(number), widths = image.WindowWidth(number);
  auto names = image.WindowNames(number);
  names.resize(std::min(centers.size(), widths.size()));
  const bool has_numbers = std::ranges::count(names, "") > 1;
  int unnamed = 0;
  for (std::size_t i = 0; i < names.size(); ++i) {
    TVOILUTInfo& window = windows.Add();
    const auto [width, center] =
        widths[i] > 0 ? WindowLevel{widths[i], centers[i]} : WholeWindow(frame);
    window.WindowCenter = center;
    window.WindowWidth = width;
    window.DisplayName = names[i];
    if (!names[i].empty()) continue;
    window.DisplayName = "Default Window";
    if (has_numbers) window.DisplayName += std::to_string(++unnamed);
  }
}

void ListUSRegions(const TZRDicomUSImage& image, TUSRegionCalibrationInfoArray& regions) {
  for (const TZRUSRegionCalibration& source : image.Regions()) {
    TUSRegionCalibrationInfo& region = regions.Add();
    region.RegionLocationMinX0 = source.RegionLocationMinX0;
    region.RegionLocationMinY0 = source.RegionLocationMinY0;
    region.RegionLocationMaxX1 = source.RegionLocationMaxX1;
    region.RegionLocationMaxY1 = source.RegionLocationMaxY1;
    region.PhysicalUnitsXDirection = source.PhysicalUnitsXDirection;
    region.PhysicalUnitsYDirection = source.PhysicalUnitsYDirection;
    region.PhysicalDeltaX = source.PhysicalDeltaX;
    region.PhysicalDeltaY = source.PhysicalDeltaY;
    region.RegionSpatialFormat = source.RegionSpatialFormat;
    region.RegionDataType = source.RegionDataType;
    region.RegionFlags = source.RegionFlags;
  }
}

// The image that this one was made from: a mammogram from raw data, or a slice from projections.
std::string ReferencedSOPInstanceUID(const TZRDicomImage& image) {
  constexpr char kBreastTomosynthesis[] = "1.2.840.10008.5.1.4.1.1.13.1.3";
  const std::string sop_class = image.SeriesObjectAttribute.SOPClassUID();
  const TDicomInfo& dataset = image.DicomInfo();
  if (sop_class == kBreastTomosynthesis) {
    const TDicomInfo shared(dataset.File(), dataset.GetTagSQ({0x5200, 0x9229}));
    const TDicomInfo derivation(dataset.File(), shared.GetTagSQ({0x0008, 0x9124}));
    return TZRReferencedSeq(derivation, reference::kSourceImage).SOPInstanceUID();
  }
  if (!IsProjectionRadiographySOPClass(sop_class)) return {};
  const TZRReferencedSeq source(dataset, reference::kSourceImage);
  return source.SpatialLocationsPreserved() == "NO" ? "" : source.SOPInstanceUID();
}

// How the image is shown: as its presentation state says, or else its own data set, with the
// changes that the request makes to that.
Presentation ChoosePresentation(const LoadedImage& loaded, const StoredPresentation* stored,
                                const TImageRequestInfo& request, const ImageFrame& frame) {
  const TZRDicomImage& image = *loaded.Image;
  Presentation presentation = DefaultPresentation(image, request.ImageFrameNumber);
  if (stored) {
    presentation = stored->Read(image.SeriesObjectAttribute.SOPInstanceUID(),
                                request.ImageFrameNumber, frame, std::move(presentation));
  }

  if (request.IsThumbnail) {
    presentation.Filters.clear();
    presentation.UnsharpMaskDegree = 0;
    presentation.ColorMappingPalette.clear();
  } else {
    presentation.RotationAngle += request.RotationAngle;
    presentation.HFlip ^= request.HFlip;
  }
  if (request.IsThumbnail || request.DoCacheImageOutput) presentation.DisplayedArea.reset();
  if (request.Invert) presentation.Inverse = !presentation.Inverse;
  if (!request.IsThumbnail && !request.ColorMapName.empty() &&
      IsNuclearMedicine(image.SeriesAttribute.Modality())) {
    presentation.ColorMappingPalette = loaded.ColorMap;
  }

  if (request.ApplySigmoid) {
    presentation.VOILUTFunction = "SIGMOID";
    presentation.VOILUT = {};
  } else if (loaded.KeptFrame && presentation.VOILUTFunction == "SIGMOID") {
    presentation.VOILUTFunction = "LINEAR";  // who has the pixels has switched it off
  }
  presentation.ClampedWindow = request.ClampMode;
  // Who asks for videos often names no window.
  const bool has_window =
      !IsVideo(image) || (frame.SamplesPerPixel == 1 && request.WindowWidth > 0);
  if (request.DoCacheImageOutput && has_window) ChooseWindow(request, image, frame, presentation);
  return presentation;
}

// Native, or never larger than the turned image and in its proportions. A thumbnail of a stated
// size has just that.
TPoint OutputSize(const TImageRequestInfo& request, const ImageFrame& frame,
                  const Presentation& presentation) {
  const TPoint native = NativeSize(frame.Columns, frame.Rows, presentation);
  if (request.ImageWidth == -1 || request.ImageHeight == -1) return native;
  if (request.IsThumbnail && request.ImageWidth > 0 && request.ImageHeight > 0) {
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

// The pixels to draw. A thumbnail makes do with fewer, where those take less time.
std::shared_ptr<const ImageFrame> FindFrame(const LoadedImage& loaded,
                                            const TImageRequestInfo& request) {
  if (loaded.KeptFrame) return loaded.KeptFrame;
  const int number = request.ImageFrameNumber;
  FrameStore& store = GlobalFrameStore();
  const bool has_drawings =
      loaded.PresentationState && HasOverlayType(loaded.PresentationState->DicomInfo(), "G");
  if (request.IsThumbnail && !request.DoCacheImageOutput && !has_drawings &&
      !store.Has(loaded.Version, number)) {
    const TPoint size{request.ImageWidth, request.ImageHeight};
    const bool is_small = size.X > 0 && size.Y > 0;
    if (auto reduced = is_small ? ReadReducedFrame(*loaded.Image, number, size) : nullptr) {
      return reduced;
    }
  }
  return store.Get(loaded.Version, number, [&] { return ReadImageFrame(*loaded.Image, number); });
}

// A part of the image that the request wants, given in fractions of it or as a rectangle of the
// picture shown before.
std::optional<TFloat64Rect> ZoomedArea(const TImageRequestInfo& request, const ImageFrame& frame,
                                       const OutputArea& output, const Presentation& presentation) {
  const TZRFloatRect& zoom = *request.ZoomRect;
  TFloat64Rect area(zoom.Left, zoom.Top, zoom.Right, zoom.Bottom);
  if (area.IsEmpty()) return {};
  if (request.ViewportRegion) {
    const auto geometry = ComputeGeometry(frame.Columns, frame.Rows, presentation, output);
    area = OutputToImage(geometry, frame.Columns, frame.Rows, area);
  } else {
    area = {area.Left * frame.Columns, area.Top * frame.Rows, area.Right * frame.Columns - 1,
            area.Bottom * frame.Rows - 1};
  }
  constexpr double kSmallest = 8;
  if (area.Right - area.Left + 1 < kSmallest || area.Bottom - area.Top + 1 < kSmallest) return {};
  return area;
}

// What lies over the image: the shutters always, and what people wrote on it where it is wanted.
Layers ChooseLayers(const StoredPresentation& stored, const std::string& sop_instance_uid,
                    const TImageRequestInfo& request) {
  Layers layers = stored.Shutters(sop_instance_uid, request.ImageFrameNumber);
  if (WantsUserAnnotations(request)) {
    Layers annotations = stored.Annotations(sop_instance_uid, request.ImageFrameNumber);
    std::ranges::move(annotations, std::back_inserter(layers));
  }
  return layers;
}

void SetLine(const TFloat64Line& line, TZRLineInfoItem& item) {
  item.Pt1->X = line.Pt1.X;
  item.Pt1->Y = line.Pt1.Y;
  item.Pt2->X = line.Pt2.X;
  item.Pt2->Y = line.Pt2.Y;
}

bool WantsLists(const TImageRequestInfo& request) {
  return request.DoCacheImageOutput && request.GenerateAnnotationList && !request.IsThumbnail &&
         request.AnnotationWidth > 0 && request.AnnotationHeight > 0;
}

// Viewers do, and keep the pixels meanwhile. A picture that leaves the station has nobody else to
// draw them.
bool CallerDrawsMeasurements(const TImageRequestInfo& request) {
  return request.DoCacheImageOutput || request.GenerateGraphicObjectList;
}

// For front ends, which draw them into a picture of their own size.
void ListMeasurements(const MeasuredLines& measured, RenderedImage& result) {
  for (const TFloat64Line& line : measured.Distances) {
    SetLine(line, result.MeasureLineInfoList.Add());
  }
  for (const auto& [first, second] : measured.CobbAngles) {
    TZRAngleInfoItem& angle = result.AngleInfoList.Add();
    SetLine(first, *angle.Line1);
    SetLine(second, *angle.Line2);
  }
}

// By how much the picture is smaller than its pixels, or the stored image than it once was.
std::int32_t LossyRatio(TZRDicomImage& image, TPoint size, std::size_t jpeg_size) {
  double ratio = std::ceil(3.0 * size.X * size.Y / jpeg_size);
  if (IsLossyTransferSyntax(image.TransferSyntax())) {
    ratio = std::max(ratio, image.SeriesObjectAttribute.LossyImageCompressionRatio());
  }
  return static_cast<std::int32_t>(ratio);
}

void DescribeImage(const TZRDicomImage& image, const TImageRequestInfo& request,
                   RenderedImage& result) {
  result.IsCineLoopImage = image.ImageAttribute.IsCineLoopImage();
  result.CineDuration = image.ImageAttribute.CineDuration();
  result.ImageRequestOutInfo.OriginalImageLossy = image.SeriesObjectAttribute.OriginalIsLossy();
  result.ImageRequestOutInfo.ReferencedSOPInstanceUID = ReferencedSOPInstanceUID(image);
  if (const auto* us = dynamic_cast<const TZRDicomUSImage*>(&image);
      us && request.GenerateUSRegionList) {
    ListUSRegions(*us, result.USRegionCalibrationList);
  }
}

// A caller who asks for a video's frames one by one gets them in their own colors, where it has
// any, and keeps none of them. A video runs whether or not it says so.
void DescribeVideo(const TZRImageAttribute& video, RenderedImage& result) {
  result.IsCineLoopImage = true;
  if (result.CineDuration == 0) result.CineDuration = video.NumberOfFrames() * video.FrameTime();
  if (!video.IsColor()) return;
  result.WindowWidth = 256;
  result.WindowCenter = 127;
}

// What is seen of the image, and where in the picture.
struct View {
  View(const LoadedImage& loaded, const TImageRequestInfo& request);

  std::shared_ptr<const ImageFrame> frame;
  std::optional<StoredPresentation> stored;
  Float64Pair spacing;
  Presentation presentation;  // with the window that drawing has found where none was given
  TZRPresentationAlignment alignment = plCenter;
  TPoint size;
  std::optional<TFloat64Rect> marked_area;  // places may count in it

  OutputArea Output() const { return {size.X, size.Y, alignment}; }
};

View::View(const LoadedImage& loaded, const TImageRequestInfo& request)
    : frame(FindFrame(loaded, request)) {
  TZRDicomImage& image = *loaded.Image;
  const int number = request.ImageFrameNumber;
  if (const auto& state = loaded.PresentationState) {
    stored.emplace(state->DicomInfo(), state->PSAttribute.State());
  }
  // For regions as for the texts around.
  if (stored && request.DoCacheImageOutput && IsPET(image)) stored->SetSUVType(request.SUVType);
  spacing =
      stored ? stored->PixelSpacing(image, number) : image.ImageAttribute.PixelSpacing(number);

  presentation = ChoosePresentation(loaded, stored ? &*stored : nullptr, request, *frame);
  if (const TZRDicomMGImage* mammogram = AsMammogram(image)) {
    presentation.RotationAngle = 0;  // whatever is stored or asked for
    presentation.HFlip = false;
    alignment =
        HangMammogram(*mammogram, number, request.DisplayMGViewsInAnatomicalPosition, presentation);
  }
  size = OutputSize(request, *frame, presentation);
  marked_area = presentation.DisplayedArea;
  if (request.IsThumbnail) return;

  if (stored && !request.DoCacheImageOutput) {
    presentation.DisplayedArea = stored->GetActualDisplayedArea(
        image, number, presentation,
        {.Width = size.X, .Height = size.Y, .Alignment = alignment, .PixelSpacing = {}});
  }
  if (const auto zoomed = ZoomedArea(request, *frame, Output(), presentation)) {
    presentation.DisplayedArea = marked_area = zoomed;
  }
}

// The picture, with all that lies over the image; `result` gets what front ends draw themselves.
Bitmap Draw(const LoadedImage& loaded, const TImageRequestInfo& request, View& view,
            RenderedImage& result) {
  TZRDicomImage& image = *loaded.Image;
  const int number = request.ImageFrameNumber;
  const std::string uid = image.SeriesObjectAttribute.SOPInstanceUID();
  const auto& stored = view.stored;
  std::optional<StoredPresentation> own;  // an image may have a shutter, too
  if (!stored && !image.ImageAttribute.ShutterShape().empty()) {
    own.emplace(TZRDicomPS::CreateFromImage(image)->DicomInfo());
  }
  const Layers layers = stored ? ChooseLayers(*stored, uid, request)
                        : own  ? own->Shutters(uid, number)
                               : Layers();
  PictureTexts texts = ChooseTexts(loaded, request);
  if (stored) texts.SUVType = SUVTypeOf(stored->SUVType());
  const bool shows_overlays =
      !request.IsThumbnail && Configuration().Drawing().DisplayOverlays.GetValue();
  Overlays overlays{.Marks = {&layers},
                    .TopText = shows_overlays ? FilterText(view.presentation.Filters) : "",
                    .Texts = WantsTexts(request) ? &texts : nullptr,
                    .Painters = SpineLabelPainters(loaded.SpineLabels, image, number)};

  TZRPresentationEntity entity(view.frame, RenderOptionsBySettings());
  Bitmap bitmap =
      entity.RenderBitmap(view.presentation, view.Output(),
                          overlays.IsEmpty() ? PictureFormat::Smallest : PictureFormat::Color);
  const TFloat64Point scale = ImageScale(entity.Geometry());  // along the image, like its spacing
  result.ImageScaleX = scale.X * view.frame->Columns / image.ImageAttribute.Columns();
  result.ImageScaleY = scale.Y * view.frame->Rows / image.ImageAttribute.Rows();

  const StoredPresentation* const measured = stored && request.ShowAnnotations ? &*stored : nullptr;
  Viewport viewport = ViewportBySettings({image, number, view.frame, measured}, entity,
                                         view.marked_area, view.Output());
  viewport.DrawsLines = !CallerDrawsMeasurements(request);
  const ShownImage shown{image, number, view.presentation, view.alignment, view.spacing};
  if (WantsLists(request)) {
    overlays.Covered = ListTexts(loaded, request, shown, viewport, result);
  }
  if (!overlays.IsEmpty()) DrawOverlays(overlays, shown, viewport, bitmap);
  // Whoever asks for them has a picture without them.
  if (stored && request.GenerateGraphicObjectList && !request.IsThumbnail) {
    ListMeasurements(stored->Measurements(uid, number), result);
  }
  return bitmap;
}

void DescribeView(const View& view, RenderedImage& result) {
  result.PresentationPixelSpacingX = view.spacing.Column;
  result.PresentationPixelSpacingY = view.spacing.Row;
  result.WindowWidth = view.presentation.WindowWidth;
  result.WindowCenter = view.presentation.WindowCenter;
  result.ImageAlignment = static_cast<TPresentationAlignment>(view.alignment);
  result.ImageRequestOutInfo.ImageWidth = view.size.X;
  result.ImageRequestOutInfo.ImageHeight = view.size.Y;
  result.ImageRequestOutInfo.RotationAngle = view.presentation.RotationAngle;
  result.ImageRequestOutInfo.HFlip = view.presentation.HFlip;
}

}  // namespace

int JpegQuality(const TImageRequestInfo& request) {
  return request.ImageQuality >= 1 && request.ImageQuality <= 100
             ? request.ImageQuality
             : Configuration().Compression().JPEGQuality.GetValue();
}

bool WantsUserAnnotations(const TImageRequestInfo& request) {
  auto& drawing = Configuration().Drawing();
  return request.ShowAnnotations && !request.IsThumbnail && drawing.DisplayOverlays.GetValue() &&
         drawing.DisplayUserAnnotations.GetValue();
}

void RenderImage(const LoadedImage& loaded, const TImageRequestInfo& request,
                 RenderedImage& result) {
  TZRDicomImage& image = *loaded.Image;
  DescribeImage(image, request, result);

  View view(loaded, request);
  ListWindows(image.ImageAttribute, request.ImageFrameNumber, *view.frame, result.VOILUTInfoList);
  const Bitmap bitmap = Draw(loaded, request, view, result);
  const bool is_png = IsVideo(image) && request.ImageMIME == "image/png";
  result.ImageData =
      Binary(is_png ? CompressPng(bitmap) : CompressJpeg(bitmap, JpegQuality(request)));
  result.ImageLossyRatio = LossyRatio(image, view.size, result.ImageData.size());

  DescribeView(view, result);
  if (IsVideo(image)) return DescribeVideo(image.ImageAttribute, result);
  if (request.DoCacheImageOutput && !loaded.KeptFrame) {
    result.AttrInfo =
        DescribePixels(image, *view.frame, request.ImageFrameNumber, view.presentation);
    result.Frame = view.frame;
  }
}

}  // namespace station
