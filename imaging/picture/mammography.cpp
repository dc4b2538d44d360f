#include "imaging/picture/mammography.h"

#include "dicom/image/mammography_view.h"

namespace station {
namespace {

constexpr const char* kCleavage = "CV";  // a view of both breasts

std::string ViewLabel(const TZRDicomMGImage& image) {
  return GetMGViewLabel(image.ViewCode().Code, image.ViewModifierCode().Code);
}

// Below other texts of that side, each time by its own height.
TRect FindRoom(TPoint size, bool at_right, const TAnnotationCalc& texts) {
  constexpr int kMostAttempts = 30, kFromEdge = 5;
  const TRect& region = texts.AnnotationRegion();
  const int left = at_right ? region.Right - size.X : region.Left + kFromEdge;
  TRect rect;
  for (int i = 0; i < kMostAttempts; ++i) {
    const int top = region.Top + size.Y * i + size.Y / 2;
    rect = {left, top, left + size.X, top + size.Y};
    if (rect.Bottom > texts.Picture().Y) {
      return {left, texts.Picture().Y - size.Y, rect.Right, texts.Picture().Y};
    }
    if (!texts.DoesTextCollide(rect)) break;
  }
  return rect;
}

}  // namespace

const TZRDicomMGImage* AsMammogram(const TZRDicomImage& image) {
  const auto* const projection = dynamic_cast<const TZRDicomMGImage*>(&image);
  return projection && projection->IsMammoSOPClassUID() ? projection : nullptr;
}

TZRPresentationAlignment HangMammogram(const TZRDicomMGImage& image, int frame,
                                       bool in_anatomical_position, Presentation& presentation) {
  const bool shows_both = ViewLabel(image) == kCleavage;
  const std::string view = shows_both ? kCleavage : MGViewCodeToLabel(image.ViewCode().Code);
  const std::string laterality = image.ImageAttribute.ImageLaterality();
  const auto edges = image.ImagePlane().GetPatientOrientationAnnotation({}, frame);
  if (const auto fix = DecideOrientationFix(view, laterality, in_anatomical_position, edges)) {
    presentation.RotationAngle = fix->RotationAngle;
    presentation.HFlip = fix->HFlip;
  }
  const bool is_left = laterality == "L", is_right = laterality == "R" || laterality == "B";
  if (shows_both || (!is_left && !is_right)) return plCenter;
  return is_left == in_anatomical_position ? plRightJustify : plLeftJustify;
}

std::string GetMGImageLabel(const TZRDicomMGImage& image) {
  return image.ImageAttribute.ImageLaterality() + ViewLabel(image);
}

void PlaceMGImageLabel(const TZRDicomMGImage& image, TZRPresentationAlignment image_alignment,
                       TAnnotationCalc& texts) {
  constexpr double kEnlarged = 2;
  const std::string label = GetMGImageLabel(image);
  if (label.empty()) return;
  const bool at_right = image_alignment == plLeftJustify;
  texts.Add({.Rect = FindRoom(texts.Measure(label, kEnlarged), at_right, texts),
             .Text = label,
             .Just = at_right ? TextAlignment::Right : TextAlignment::Left,
             .AnnotLocation = at_right ? alTopRight : alTopLeft,
             .Enlarged = kEnlarged});
}

}  // namespace station
