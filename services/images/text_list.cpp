#include "services/images/text_list.h"

#include <cmath>

#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "imaging/picture/mammography.h"
#include "imaging/picture/overlays.h"

namespace station {
namespace {

// Front ends put the ratio of their picture in place of "%DD%".
constexpr char kNoticeForFrontEnds[] = "JPEG Lossy %DD%:1";

void SetRect(const TRect& rect, TZRRect& item) {
  item.Left = rect.Left;
  item.Top = rect.Top;
  item.Right = rect.Right;
  item.Bottom = rect.Bottom;
}

void Describe(const TDispSize& text, const TextFont& font, TZRAnnotationCalcInfo& item) {
  constexpr double kPointsByPixel = 72 / 96.0;
  item.Text = text.Text;
  item.Justification = static_cast<TAnnotationJustification>(text.Just);
  item.TextSize = static_cast<std::int32_t>(std::lrint(font.Size * text.Enlarged * kPointsByPixel));
  item.AnnotType = static_cast<TAnnotationType>(text.AnnotType);
  item.AnnotLocation = static_cast<TAnnotationLocation>(text.AnnotLocation);
  SetRect(text.Rect, *item.Rect);
}

// Where a place in a picture of the image lies in one of another size.
TFloat64Rect PlaceIn(const Viewport& picture, const Viewport& other, const TFloat64Rect& place) {
  const TFloat64Rect &from = other.Shown, &to = picture.Shown;
  const double scale = (to.Right - to.Left) / (from.Right - from.Left);
  return {to.Left + (place.Left - from.Left) * scale, to.Top + (place.Top - from.Top) * scale,
          to.Left + (place.Right - from.Left) * scale, to.Top + (place.Bottom - from.Top) * scale};
}

// The picture has the labels of a spine. Front ends enlarge them with it.
void KeepOffSpineLabels(const LoadedImage& loaded, const ShownImage& image, const Viewport& picture,
                        const Viewport& viewport, Canvas& canvas, TAnnotationCalc& texts) {
  const TRect region = Float64RectToRect(picture.Region);
  TAnnotationCalc labels(canvas, picture.Font, {region.Right, region.Bottom});
  for (const Painter& paint : SpineLabelPainters(loaded.SpineLabels, image.Image, image.Frame)) {
    paint(canvas, picture, labels);
  }
  for (const TRect& label : labels.Reserved()) {
    texts.Reserve(Float64RectToRect(PlaceIn(viewport, picture, label)));
  }
}

}  // namespace

bool WantsTexts(const TImageRequestInfo& request) {
  return !request.IsThumbnail && (request.UsePatientAnnotations || request.UseTechniqueAnnotations);
}

PictureTexts ChooseTexts(const LoadedImage& loaded, const TImageRequestInfo& request) {
  return BySettings({.Templates = loaded.Annotations,
                     .Wanted = {.Patient = request.UsePatientAnnotations,
                                .Image = request.UseTechniqueAnnotations,
                                .Other = request.UseTechniqueAnnotations},
                     .LossyNotice = LossyNotice(*loaded.Image),
                     .SUVType = request.SUVType,
                     .Slice = {request.CalculatedSliceLocation, request.CalculatedSliceSpacing}});
}

std::vector<TFloat64Rect> ListTexts(const LoadedImage& loaded, const TImageRequestInfo& request,
                                    const ShownImage& image, const Viewport& picture,
                                    RenderedImage& result) {
  const TextFont& font = picture.Font;
  const TZRImageAttribute& attribute = loaded.Image->ImageAttribute;
  const TPoint size{attribute.Columns(), attribute.Rows()};
  const OutputArea output{request.AnnotationWidth, request.AnnotationHeight, image.Alignment};
  Viewport viewport = ViewportOf(ComputeGeometry(size.X, size.Y, image.Shown, output),
                                 image.Shown.DisplayedArea, size, size, output);
  viewport.Font = font;
  Bitmap nothing(1, 1, Bitmap::Format::Color);
  Canvas canvas(nothing);
  TAnnotationCalc texts(canvas, font, {output.Width, output.Height});
  const bool is_mammogram = AsMammogram(*loaded.Image) != nullptr;
  const bool always_tells_loss = is_mammogram && request.AlwaysShowCompressionRatioForMG;
  const bool is_lossy =
      always_tells_loss || IsLossy(*loaded.Image) || request.ImageMIME == "image/jpeg";
  const PictureTexts all{
      .Templates = loaded.Annotations,
      .Wanted = {.MostCoverage = Configuration().Drawing().SensitivityFactorDspAnno.GetValue(),
                 .CADLine = is_mammogram,
                 .AlwaysTellLoss = always_tells_loss},
      .LossyNotice = is_lossy ? kNoticeForFrontEnds : "",
      .SUVType = request.SUVType,
      .Slice = {request.CalculatedSliceLocation, request.CalculatedSliceSpacing}};
  PlaceAnnotations(image, all, viewport, texts);
  KeepOffSpineLabels(loaded, image, picture, viewport, canvas, texts);
  const auto ruler = PlaceRulerAndDirections(image, all, viewport, texts);
  std::vector<TFloat64Rect> places;
  for (const TDispSize& text : texts.Texts()) {
    Describe(text, font, result.AnnotationList.Add());
    places.push_back(PlaceIn(picture, viewport, text.Rect));
  }
  if (!ruler || !request.GenerateRuler) return places;
  TRulerInfoItem& item = *result.RulerInfo;
  item.RulerPercent = ruler->RulerPercent;
  item.Justification = static_cast<TAnnotationJustification>(
      ruler->IsLeft ? TRulerJustification::rjLeft : TRulerJustification::rjRight);
  SetRect(ruler->Rect, *item.Rect);
  Describe(ruler->TextAnnotation, font, *item.TextAnnotation);
  places.push_back(PlaceIn(picture, viewport, ruler->Rect));
  return places;
}

}  // namespace station
