#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "dicom/pstate/presentation_state.h"
#include "imaging/layers/layer.h"
#include "imaging/layers/lines.h"
#include "imaging/layers/measurements.h"
#include "imaging/presentation.h"

namespace station {

// A presentation state, opened from its data set: how it shows the frames of images, whose numbers
// count from 0, and what it lays over them.
class StoredPresentation {
 public:
  explicit StoredPresentation(const TDicomInfo& dataset);
  // The same with what ReadPresentationState has made of it before.
  StoredPresentation(const TDicomInfo& dataset, std::shared_ptr<quennic::TPresentationState> state);
  // One that is edited at an attached image, always as it is at the moment.
  explicit StoredPresentation(const TZRPSAttribute& edited);

  // In which window or table, which part of the frame, how it is turned and filtered. What the
  // state doesn't say of this frame is as in `defaults`.
  Presentation Read(std::string_view sop_instance_uid, int number, const ImageFrame& frame,
                    Presentation defaults) const;

  // The part that fills a picture of some size for the frame to be as large as the state wants it,
  // turned and flipped as it is shown. Nothing where the state isn't for this frame.
  std::optional<TFloat64Rect> GetActualDisplayedArea(const TZRDicomImage& image, int number,
                                                     const Presentation& shown,
                                                     const PresentationScreen& screen) const;

  // What hides the surroundings.
  Layers Shutters(std::string_view sop_instance_uid, int number) const;

  // What people drew and wrote on the frame.
  Layers Annotations(std::string_view sop_instance_uid, int number) const;
  // Whether the frame shows any that another frame of the image doesn't.
  bool HasMoreAnnotations(std::string_view sop_instance_uid, int number, int than_number) const;
  MeasuredLines Measurements(std::string_view sop_instance_uid, int number) const;
  // In mm: the calibration by a user, or else the spacing of the image.
  Float64Pair PixelSpacing(const TZRDicomImage& image, int number) const;
  // What measurements go by: the frame with its pixel size and units, as the state has them where
  // it differs from the image.
  MeasuredImage ReadMeasuredImage(const TZRDicomImage& image, int number,
                                  std::shared_ptr<const ImageFrame> frame) const;
  // The unit for the values of PET images; none is that of the image. Whoever looks at them may
  // choose another one than the state has.
  std::string SUVType() const { return suv_type_.value_or(attributes_.SUVType()); }
  void SetSUVType(TSUVType type) { suv_type_ = NameOf(type); }

 private:
  bool AppliesTo(std::string_view sop_instance_uid, int number) const;

  std::shared_ptr<quennic::TPresentationState> state_;
  TZRPSDisplayAttributes attributes_;
  bool tells_shape_;  // whether high values are dark
  std::optional<std::string> suv_type_;
};

}  // namespace station
