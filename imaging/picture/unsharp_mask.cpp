#include "imaging/picture/unsharp_mask.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "imaging/unsharp_mask.h"

namespace station {
namespace {

constexpr int kHalfSquare = 512 / 2;
constexpr int kBorder = 63;  // of the square, which only is background to what lies in it

}  // namespace

TZRUnsharpMask::TZRUnsharpMask(TZRPicture& picture) : picture_(picture) {
  const TZRImageAttribute& image = picture.DicomImage()->ImageAttribute;
  center_ = {image.Columns() / 2.0, image.Rows() / 2.0};
}

double TZRUnsharpMask::Degree() const {
  return picture_.DicomPS()->PSAttribute.UnsharpMaskDegree();
}

void TZRUnsharpMask::SetDegree(double degree) {
  if (degree != Degree()) picture_.DicomPS()->PSAttribute.UnsharpMaskDegree = degree;
}

void TZRUnsharpMask::AddDeltaDegree(double delta) {
  constexpr double kWorthDrawing = 0.05, kMost = 0.9, kRounding = 1e-9;
  pending_ += delta;
  if (std::abs(pending_) < kWorthDrawing - kRounding) return;
  SetDegree(std::clamp(Degree() + std::exchange(pending_, 0), 0.0, kMost));
}

// Where the middle of the square may lie.
TRect TZRUnsharpMask::CenterRegion() const {
  const TZRImageAttribute& image = picture_.DicomImage()->ImageAttribute;
  const bool is_whole = Configuration().System().ApplyUnsharpMaskToEntireImage.GetValue();
  const int beyond = is_whole ? UnsharpMaskMargin(image.BitsAllocated()) / 2 : 0;
  const int first = kHalfSquare - beyond;
  return {first, first, image.Columns() - first, image.Rows() - first};
}

void TZRUnsharpMask::SetUseROI(bool use) {
  const TRect region = CenterRegion();
  uses_roi_ = use && region.Width() > 1 && region.Height() > 1;
  if (uses_roi_) return SetROICenter(center_);
  if (picture_.ProcessingROIType() == TZRPicture::roiUnsharpMask) picture_.CancelProcessingROI();
}

void TZRUnsharpMask::SetROICenter(TFloat64Point center) {
  const TRect region = CenterRegion();
  if (region.Width() > 1) center_.X = std::clamp<double>(center.X, region.Left, region.Right);
  if (region.Height() > 1) center_.Y = std::clamp<double>(center.Y, region.Top, region.Bottom);
  if (uses_roi_) picture_.SetProcessingROI(TZRPicture::roiUnsharpMask, TFloat64Rect(ROIRect()));
}

TRect TZRUnsharpMask::ROIRect() const {
  constexpr int kReach = kHalfSquare - kBorder;
  const TPoint center = Float64PointToPoint(center_);
  return {center.X - kReach, center.Y - kReach, center.X + kReach, center.Y + kReach};
}

}  // namespace station
