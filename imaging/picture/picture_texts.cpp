#include "imaging/picture/picture_texts.h"

#include <cmath>

#include "data/dicomtypes/dicom_codes.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/layers/us_calibration.h"
#include "imaging/picture/mammography.h"

namespace station {
namespace {

// Ultrasound images have it in their regions.
Float64Pair PixelSpacing(const ShownImage& image) {
  constexpr double kMillimeters = 10;
  if (const auto* us = dynamic_cast<const TZRDicomUSImage*>(&image.Image)) {
    if (const auto size = USPixelSize(us->Regions())) {
      return {size->Y * kMillimeters, size->X * kMillimeters};
    }
  }
  return image.PixelSpacing.IsValid() ? image.PixelSpacing
                                      : image.Image.ImageAttribute.PixelSpacing(image.Frame);
}

bool IsShown(int by_protocol, const IZRBoolean& by_user) {
  return by_protocol == 0 ? by_user.GetValue() : by_protocol == 1;
}

}  // namespace

PictureTexts BySettings(PictureTexts texts) {
  auto& drawing = Configuration().Drawing();
  texts.Wanted.Patient &=
      IsShown(texts.DisplayPatientAnnotations, drawing.DisplayTopLeftAnnotations);
  texts.Wanted.Image &= IsShown(texts.DisplayImageAnnotations, drawing.DisplayAnnotations);
  texts.Wanted.MostCoverage = drawing.SensitivityFactorDspAnno.GetValue();
  texts.Wanted.LastLevelAnyway = drawing.DisplayLastLevelAnyway.GetValue();
  texts.Ruler &= drawing.DisplayOverlays.GetValue() && drawing.DisplayRuler.GetValue();
  return texts;
}

bool IsLossy(const TZRDicomImage& image) {
  return image.SeriesObjectAttribute.OriginalIsLossy() ||
         IsLossyTransferSyntax(image.TransferSyntax());
}

std::string LossyNotice(TZRDicomImage& image) {
  if (!IsLossy(image)) return {};
  const double ratio = std::ceil(image.SeriesObjectAttribute.LossyImageCompressionRatio());
  return ratio > 1 ? "JPEG Lossy " + std::to_string(std::lrint(ratio)) + ":1" : "JPEG Lossy";
}

void PlaceAnnotations(const ShownImage& image, const PictureTexts& wanted, const Viewport& viewport,
                      TAnnotationCalc& texts) {
  const TZRDicomImage& source = image.Image;
  const TFloat64Point across =
      viewport.Coordinator.ImageToControl({1, 0}) - viewport.Coordinator.ImageToControl({0, 0});
  const AnnotatedImage annotated{source,
                                 image.Frame,
                                 image.Shown,
                                 std::hypot(across.X, across.Y),
                                 wanted.SUVType,
                                 wanted.LossyNotice,
                                 wanted.Slice,
                                 wanted.IsPrior,
                                 wanted.OnCustomAnnotation};
  const bool shows_overlays = Configuration().Drawing().DisplayOverlays.GetValue();
  const auto levels = ChooseAnnotations(
      shows_overlays ? wanted.Templates : std::vector<TAnnotations>(),
      source.SeriesAttribute.Modality(), wanted.Wanted.AlwaysTellLoss || IsLossy(source));
  AddImageAnnotations(levels, wanted.Wanted, annotated, image.Alignment, texts);
  if (const TZRDicomMGImage* mammogram = AsMammogram(source)) {
    PlaceMGImageLabel(*mammogram, image.Alignment, texts);
  }
}

std::optional<TRulerInfo> PlaceRulerAndDirections(const ShownImage& image,
                                                  const PictureTexts& wanted,
                                                  const Viewport& viewport,
                                                  TAnnotationCalc& texts) {
  std::optional<TRulerInfo> ruler;
  if (wanted.Ruler) {
    const double scale = PixelsByCentimeter(viewport.Coordinator, PixelSpacing(image));
    ruler = PlaceRuler(scale, /*is_left=*/image.Alignment == plRightJustify, texts);
  }
  if (wanted.Directions) {
    PlaceDirections(ShownDirections(image.Image.ImagePlane(), image.Frame, image.Shown),
                    image.Alignment, texts);
  }
  return ruler;
}

}  // namespace station
