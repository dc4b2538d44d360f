#pragma once

#include <cstdint>
#include <optional>

#include "dicom/image/plane.h"
#include "imaging/layers/annotation_layout.h"
#include "imaging/layers/layer.h"

namespace station {

// Puts the letters of the patient's directions to the edges of the picture, and further inward
// where other texts are in the way. At an edge that the image is pushed to there is no room.
void PlaceDirections(const PatientDirections& directions, TZRPresentationAlignment image_alignment,
                     TAnnotationCalc& texts);

// The letters of a frame that is shown turned and mirrored.
PatientDirections ShownDirections(const TZRImagePlane& plane, int frame,
                                  const Presentation& presentation);

// A vertical line with a tick for each centimeter.
struct TRulerInfo {
  TRect Rect;               // the room that its ticks take
  double RulerPercent = 0;  // of the picture's height that it may have, as a fraction
  TDispSize TextAnnotation;
  bool IsLeft = false;  // at the left side of the picture, where its ticks point to the right
  int Centimeters = 0;
};

// Places the ruler where texts leave room. Returns nothing if it doesn't fit, or if the image has
// no known scale.
std::optional<TRulerInfo> PlaceRuler(double pixels_by_centimeter, bool is_left,
                                     TAnnotationCalc& texts);
void DrawRuler(Canvas& canvas, const TRulerInfo& ruler, const TextFont& font, std::uint32_t color);

// How many pixels of the picture lie upon each other in a centimeter, for an image whose pixels
// have this spacing in mm. 0 where it has none.
double PixelsByCentimeter(const TZRSpatialCoordinator& coordinator, const Float64Pair& spacing);

}  // namespace station
