#include "imaging/picture/scout.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "imaging/layers/layer.h"
#include "imaging/read_frame.h"
#include "imaging/stored_presentation.h"

namespace station {
namespace {

Presentation WholeScout(const TZRDicomImage& scout, int frame, const ImageFrame& pixels,
                        const TZRDicomPS* state) {
  Presentation presentation = DefaultPresentation(scout, frame);
  if (state) {
    presentation = StoredPresentation(state->PSAttribute)
                       .Read(scout.SeriesObjectAttribute.SOPInstanceUID(), frame, pixels,
                             std::move(presentation));
    presentation.DisplayedArea.reset();
  }
  return presentation;
}

}  // namespace

TZRScoutPicture::TZRScoutPicture(std::shared_ptr<const TZRDicomImage> scout, int frame,
                                 const TZRDicomPS* state)
    : scout_(std::move(scout)),
      frame_(frame),
      pixels_(ReadImageFrame(*scout_, frame)),
      presentation_(WholeScout(*scout_, frame, *pixels_, state)),
      entity_(pixels_) {}

TZRScoutPicture::TZRScoutPicture(std::shared_ptr<const TZRDicomImage> scout, int frame,
                                 std::shared_ptr<const ImageFrame> pixels,
                                 Presentation presentation)
    : scout_(std::move(scout)),
      frame_(frame),
      pixels_(std::move(pixels)),
      presentation_(std::move(presentation)),
      entity_(pixels_) {}

bool TZRScoutPicture::IsSameScoutImage(std::string_view sop_instance_uid, int frame) const {
  return scout_->SeriesObjectAttribute.SOPInstanceUID() == sop_instance_uid && frame_ == frame;
}

bool TZRScoutPicture::IsSameRefImage(std::string_view sop_instance_uid, int frame) const {
  return slice_uid_ == sop_instance_uid && slice_frame_ == frame;
}

void TZRScoutPicture::UpdateReferenceLine(const TZRDicomImage& slice, int frame) {
  slice_uid_ = slice.SeriesObjectAttribute.SOPInstanceUID();
  slice_frame_ = frame;
  line_ = scout_->ImagePlane().GetScoutLine(
      slice.ImagePlane(), frame, frame_,
      Configuration().System().ScoutLinesSliceAngleTolerance.GetValue());
}

Bitmap TZRScoutPicture::Draw(TPoint size, double line_width) {
  const OutputArea output{size.X, size.Y};
  Bitmap bitmap = entity_.RenderBitmap(presentation_, output, PictureFormat::Color);
  if (!line_) return bitmap;

  const TZRSpatialCoordinator coordinator(
      entity_.Geometry(), {pixels_->Columns, pixels_->Rows},
      {scout_->ImageAttribute.Columns(), scout_->ImageAttribute.Rows()});
  constexpr TFloat64Point kMiddleOfPixel(0.5, 0.5);
  const std::array points = {coordinator.ImageToControl(line_->Pt1 + kMiddleOfPixel),
                             coordinator.ImageToControl(line_->Pt2 + kMiddleOfPixel)};
  Canvas(bitmap).Polyline(points, {.Width = std::max(1.0, std::rint(line_width)), .Shadow = false});
  return bitmap;
}

}  // namespace station
