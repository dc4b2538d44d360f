#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "foundation/geometry.h"
#include "imaging/presentation_entity.h"
#include "platform/exported.h"

namespace station {

// A scout (localizer) with a line where the slice in view cuts it. It also serves as the thumbnail
// in a corner of that slice's picture.
class VEXDRA_EXPORTED TZRScoutPicture {
 public:
  // The whole scout, seen through its presentation state if it has one. Throws EInvalidDICOM.
  explicit TZRScoutPicture(std::shared_ptr<const TZRDicomImage> scout, int frame = 0,
                           const TZRDicomPS* state = nullptr);
  // `pixels` are those of the frame. The line counts in pixels of the whole image, whichever part
  // of it the presentation shows.
  TZRScoutPicture(std::shared_ptr<const TZRDicomImage> scout, int frame,
                  std::shared_ptr<const ImageFrame> pixels, Presentation presentation);

  // Whether this scout, or the slice whose line it shows, is the one wanted.
  bool IsSameScoutImage(std::string_view sop_instance_uid, int frame) const;
  bool IsSameRefImage(std::string_view sop_instance_uid, int frame) const;

  // Moves the line to another slice.
  void UpdateReferenceLine(const TZRDicomImage& slice, int frame);
  // Whether there is a line: a slice that lies elsewhere, or nearly parallel, has none.
  bool ValidScoutImage() const { return line_.has_value(); }

  Bitmap Draw(TPoint size, double line_width = 1);

 private:
  std::shared_ptr<const TZRDicomImage> scout_;
  int frame_;
  std::shared_ptr<const ImageFrame> pixels_;
  Presentation presentation_;
  TZRPresentationEntity entity_;

  std::string slice_uid_;
  int slice_frame_ = 0;
  std::optional<TFloat64Line> line_;
};

}  // namespace station
