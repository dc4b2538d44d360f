#pragma once

#include "imaging/picture/picture.h"
#include "platform/exported.h"

namespace station {

// The unsharp mask of a picture while a user tries it out: a drag changes how strong it is, and it
// can run in a square of the image alone, which is quicker and can be moved about. The picture must
// outlive it.
class VEXDRA_EXPORTED TZRUnsharpMask {
 public:
  explicit TZRUnsharpMask(TZRPicture& picture);

  double Degree() const;
  void SetDegree(double degree);
  // Small changes add up until they are worth drawing the picture anew. The degree stays between 0
  // and 0.9.
  void AddDeltaDegree(double delta);

  // Only large images have room for the square: in others, the mask goes on running everywhere.
  void SetUseROI(bool use);
  bool UseROI() const { return uses_roi_; }
  // Moves the middle of the square to a place of the image, or as near as it can be.
  void SetROICenter(TFloat64Point center);
  TFloat64Point ROICenter() const { return center_; }
  TRect ROIRect() const;  // where the mask runs

 private:
  TRect CenterRegion() const;

  TZRPicture& picture_;
  bool uses_roi_ = false;
  TFloat64Point center_;
  double pending_ = 0;  // changes of the degree
};

}  // namespace station
