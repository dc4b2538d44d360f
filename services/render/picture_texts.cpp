#include "services/render/picture_texts.h"

#include <cmath>
#include <optional>
#include <string>

#include "data/dicomtypes/dicom_codes.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/layers/edge_painters.h"

namespace station {
namespace {

bool IsLossy(const TZRDicomImage& image) {
  return image.SeriesObjectAttribute.OriginalIsLossy() ||
         IsLossyTransferSyntax(image.TransferSyntax());
}

// Front ends put the ratio of their picture in place of "%DD%".
constexpr char kNoticeForFrontEnds[] = "JPEG Lossy %DD%:1";

std::string LossyNotice(TZRDicomImage& image) {
  if (!IsLossy(image)) return {};
  const double ratio = std::ceil(image.SeriesObjectAttribute.LossyImageCompressionRatio());
  return ratio > 1 ? "JPEG Lossy " + std::to_string(std::lrint(ratio)) + ":1" : "JPEG Lossy";
}

WantedAnnotations WantedInPicture(const TImageRequestInfo& request) {
  auto& drawing = Configuration().Drawing();
  return {.Patient = request.UsePatientAnnotations && drawing.DisplayTopLeftAnnotations.GetValue(),
          .Image = request.UseTechniqueAnnotations && drawing.DisplayAnnotations.GetValue(),
          .Other = request.UseTechniqueAnnotations,
          .MostCoverage = drawing.SensitivityFactorDspAnno.GetValue(),
          .LastLevelAnyway = drawing.DisplayLastLevelAnyway.GetValue()};
}

// All texts go into `texts`, except that of the ruler.
std::optional<TRulerInfo> PlaceTexts(const ShownImage& image, const Viewport& viewport,
                                     const WantedAnnotations& wanted, std::string lossy_notice,
                                     bool with_ruler, TAnnotationCalc& texts) {
  const TZRDicomImage& source = *image.Loaded.Image;
  const int frame = image.Request.ImageFrameNumber;
  const TFloat64Point across =
      viewport.Coordinator.ImageToControl({1, 0}) - viewport.Coordinator.ImageToControl({0, 0});
  const AnnotatedImage annotated{source,
                                 frame,
                                 image.Shown,
                                 std::hypot(across.X, across.Y),
                                 image.Request.SUVType,
                                 std::move(lossy_notice)};
  const bool shows_overlays = Configuration().Drawing().DisplayOverlays.GetValue();
  const auto levels =
      ChooseAnnotations(shows_overlays ? image.Loaded.Annotations : std::vector<TAnnotations>(),
                        source.SeriesAttribute.Modality(), IsLossy(source));
  AddImageAnnotations(levels, wanted, annotated, image.Alignment, texts);

  std::optional<TRulerInfo> ruler;
  if (with_ruler) {
    const double scale =
        PixelsByCentimeter(viewport.Coordinator, source.ImageAttribute.PixelSpacing(frame));
    ruler = PlaceRuler(scale, /*is_left=*/image.Alignment == plRightJustify, texts);
  }
  PlaceDirections(ShownDirections(source.ImagePlane(), frame, image.Shown), image.Alignment, texts);
  return ruler;
}

void Describe(const TDispSize& text, const TextFont& font, TZRAnnotationCalcInfo& item) {
  constexpr double kPointsByPixel = 72 / 96.0;
  item.Text = text.Text;
  item.Justification = static_cast<TAnnotationJustification>(text.Just);
  item.TextSize = static_cast<std::int32_t>(std::lrint(font.Size * kPointsByPixel));
  item.AnnotType = static_cast<TAnnotationType>(text.AnnotType);
  item.AnnotLocation = static_cast<TAnnotationLocation>(text.AnnotLocation);
  item.Rect->Left = text.Rect.Left;
  item.Rect->Top = text.Rect.Top;
  item.Rect->Right = text.Rect.Right;
  item.Rect->Bottom = text.Rect.Bottom;
}

}  // namespace

bool WantsTexts(const TImageRequestInfo& request) {
  return !request.IsThumbnail && (request.UsePatientAnnotations || request.UseTechniqueAnnotations);
}

void DrawTexts(const ShownImage& image, const Viewport& viewport, Bitmap& bitmap) {
  if (bitmap.IsGray()) bitmap = bitmap.InColor();
  Canvas canvas(bitmap);
  TAnnotationCalc texts(canvas, viewport.Font, {bitmap.Width(), bitmap.Height()});
  auto& drawing = Configuration().Drawing();
  const bool with_ruler = drawing.DisplayOverlays.GetValue() && drawing.DisplayRuler.GetValue();
  const auto ruler = PlaceTexts(image, viewport, WantedInPicture(image.Request),
                                LossyNotice(*image.Loaded.Image), with_ruler, texts);
  if (ruler) DrawRuler(canvas, *ruler, viewport.Font, viewport.Color);
  DrawTexts(canvas, texts.Texts(), viewport.Font, viewport.Color);
}

void ListTexts(const ShownImage& image, const TextFont& font, RenderedImage& result) {
  const TZRImageAttribute& attribute = image.Loaded.Image->ImageAttribute;
  const TPoint size{attribute.Columns(), attribute.Rows()};
  const OutputArea output{image.Request.AnnotationWidth, image.Request.AnnotationHeight,
                          image.Alignment};
  const Viewport viewport = ViewportOf(ComputeGeometry(size.X, size.Y, image.Shown, output),
                                       image.Shown, size, size, output);
  Bitmap nothing(1, 1, Bitmap::Format::Color);
  Canvas canvas(nothing);
  TAnnotationCalc texts(canvas, font, {output.Width, output.Height});
  const WantedAnnotations all{.MostCoverage =
                                  Configuration().Drawing().SensitivityFactorDspAnno.GetValue()};
  const bool is_lossy = IsLossy(*image.Loaded.Image) || image.Request.ImageMIME == "image/jpeg";
  const auto ruler = PlaceTexts(image, viewport, all, is_lossy ? kNoticeForFrontEnds : "",
                                /*with_ruler=*/true, texts);
  for (const TDispSize& text : texts.Texts()) Describe(text, font, result.AnnotationList.Add());
  if (!ruler || !image.Request.GenerateRuler) return;
  TRulerInfoItem& item = *result.RulerInfo;
  item.RulerPercent = ruler->RulerPercent;
  item.Justification =
      ruler->IsLeft ? TAnnotationJustification::ajLeft : TAnnotationJustification::ajRight;
  item.Rect->Left = ruler->Rect.Left;
  item.Rect->Top = ruler->Rect.Top;
  item.Rect->Right = ruler->Rect.Right;
  item.Rect->Bottom = ruler->Rect.Bottom;
  Describe(ruler->TextAnnotation, font, *item.TextAnnotation);
}

}  // namespace station
