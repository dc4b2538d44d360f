#include "services/render/mammogram.h"

#include "dicom/image/mammography_view.h"

namespace station {

TZRPresentationAlignment HangMammogram(const TZRDicomMGImage& image, int frame,
                                       bool in_anatomical_position, Presentation& presentation) {
  presentation.RotationAngle = 0;
  presentation.HFlip = false;
  constexpr char kCleavage[] = "R-102D2";  // a view of both breasts
  std::string view = MGViewCodeToLabel(image.ViewCode().Code);
  if (view == "CC" && image.ViewModifierCode().Code == kCleavage) view = "CV";
  const std::string laterality = image.ImageAttribute.ImageLaterality();
  if (view.empty() || laterality.empty()) return plCenter;

  const auto edges = image.ImagePlane().GetPatientOrientationAnnotation({}, frame);
  if (const auto fix = DecideOrientationFix(view, laterality, in_anatomical_position, edges)) {
    presentation.RotationAngle = fix->RotationAngle;
    presentation.HFlip = fix->HFlip;
  }
  const bool is_left = laterality == "L", is_right = laterality == "R" || laterality == "B";
  if (view == "CV" || (!is_left && !is_right)) return plCenter;
  return is_left == in_anatomical_position ? plRightJustify : plLeftJustify;
}

}  // namespace station
