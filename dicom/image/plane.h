#pragma once

#include <optional>
#include <string>
#include <vector>

#include "dicom/image/pixels.h"
#include "foundation/affine.h"
#include "foundation/geometry.h"
#include "platform/exported.h"

namespace station {

// Directions of the rows and columns of an image, and the one out of it.
struct Float64Cosines {
  Float64Triple Row;
  Float64Triple Column;
  Float64Triple Normal;
};

// Letters of the patient's directions (L, R, P, A, H, F) at the edges of a picture, strongest
// first, and of those into it and out of it. Empty where they aren't known.
struct PatientDirections {
  std::string Right, Bottom, Left, Top, Into, OutOf;
};

enum TZRImagePlaneType { ptNone = -1, ptOblique, ptSagittal, ptCoronal, ptAxial };

// The places of an image's frames in the patient, in mm towards the left, the back and the head.
// Reads the data set once for all frames.
class VEXDRA_EXPORTED TZRImagePlane {
 public:
  explicit TZRImagePlane(const TZRImageAttribute& image);

  const std::string& FrameOfReferenceUID() const { return frame_of_reference_; }

  // Whether the frame has a place in the patient: a position, a sound orientation, a size. Without
  // one, positions are (0, 0, 0), and the functions below return empty results.
  bool GetValidImagePlane(int frame) const;
  Float64Triple ImagePositionPatient(int frame) const;  // middle of the first pixel
  Float64Cosines ImageOrientationPatient(int frame) const;
  double RowLength(int frame) const;     // mm from top to bottom
  double ColumnLength(int frame) const;  // and from left to right

  TZRImagePlaneType QueryImagePlaneType(int frame) const;
  std::string GetImagePlaneTypeAnnotation(int frame) const;  // "Axial"
  double GetSliceNormalPosition(int frame) const;            // along the normal

  // Between places in the image, in pixels, and in the patient.
  Float64Triple GetWorldVector(const TFloat64Point& point, int frame) const;
  TFloat64Point GetProjection(const Float64Triple& point, int frame) const;
  double DistanceFromVector(const Float64Triple& point, int frame) const;  // -1 without a plane
  bool SegmentCrossesPlane(const Float64Triple& a, const Float64Triple& b, int frame) const;

  // The letters for a frame that is shown turned and mirrored as the matrix says, its y axis
  // pointing up. An image without a plane may still name the directions of its edges.
  PatientDirections GetPatientOrientationAnnotation(const TAffineMatrix& matrix, int frame) const;

  // Where a frame lies when its pixels are turned and mirrored by right angles: around its middle.
  struct Place {
    Float64Triple Position;
    Float64Cosines Orientation;
  };
  Place TransformOrientation(const TAffineMatrix& matrix, int frame) const;

  // The line in which the plane of another image's frame cuts this one, in pixels. On an overview
  // of a CT scanner, the middle of what the frame covers. Nothing unless both planes stand on each
  // other within a tolerance in degrees, and the line meets the image.
  std::optional<TFloat64Line> GetScoutLine(const TZRImagePlane& source, int source_frame, int frame,
                                           int degree_tolerance) const;

 private:
  struct Frame {
    Float64Triple position;
    Float64Cosines orientation;
    Float64Pair spacing;
    bool has_position = false;
  };
  const Frame& At(int frame) const;

  std::string frame_of_reference_;
  std::optional<Float64Cosines> edges_;  // of an image without a place in the patient
  int rows_;
  int columns_;
  int frame_count_;
  bool is_one_place_;  // all frames lie where the first does
  bool is_projection_;
  std::vector<Frame> frames_;
};

// Puts a frame into the patient, or an image where another one lies.
VEXDRA_EXPORTED void SetImagePlace(TZRImageAttribute& image, int frame,
                                   const TZRImagePlane::Place& place);
VEXDRA_EXPORTED void CopyImagePlane(const TZRImagePlane& source, TZRImageAttribute& target);

}  // namespace station
