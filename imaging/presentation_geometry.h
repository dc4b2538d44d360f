#pragma once

#include "dicom/pstate/displayed_area.h"
#include "imaging/presentation.h"
#include "platform/image_ops.h"

namespace station {

// Where the picture goes.
struct OutputArea {
  int Width = 0;
  int Height = 0;
  TZRPresentationAlignment Alignment = plCenter;  // where the area leaves room
  bool ScaleToDestArea = false;                   // fill it, whatever becomes of the proportions
};

// Which part of an image is shown where, and how large.
struct PresentationGeometry {
  TRect Source;       // in the image, turned as QuarterTurns and HFlip say
  TRect Destination;  // in the output, and beyond it where its outermost pixels are seen in part
  double ScaleX = 1;  // output pixels by image pixel
  double ScaleY = 1;

  // Rotations by right angles are exact; all others go through `Warp`, from the image to the
  // output.
  int QuarterTurns = 0;
  bool HFlip = false;
  bool IsWarped = false;
  AffineCoeffs Warp{};
  TZRPresentationAlignment Alignment = plCenter;

  bool operator==(const PresentationGeometry&) const = default;
};

// Throws std::invalid_argument when the displayed area or the output is empty.
PresentationGeometry ComputeGeometry(int columns, int rows, const Presentation& presentation,
                                     const OutputArea& output);

// Output pixels by image pixel, from column to column and from row to row of the upright image.
TFloat64Point ImageScale(const PresentationGeometry& geometry);

// The part of the upright image that must be shown for a rectangle of the output to fill all of it.
TFloat64Rect OutputToImage(const PresentationGeometry& geometry, int columns, int rows,
                           const TFloat64Rect& output);

// An area of the output's shape without the room that it has beside the image. One side stays, for
// the scale, so that the area is shown as before.
TFloat64Rect TrimToImage(const TFloat64Rect& area, int columns, int rows,
                         const PresentationGeometry& geometry, TZRPresentationAlignment alignment);

// The size of the turned image in whole pixels: what a picture at native size measures.
TPoint NativeSize(int columns, int rows, const Presentation& presentation);

}  // namespace station
