#pragma once

#include <cmath>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dicom/lut_sequence.h"
#include "dicom/pstate/display_attributes.h"
#include "dicom/pstate/filter_info.h"
#include "foundation/geometry.h"
#include "imaging/image_frame.h"

namespace station {

// Height of a pixel by its width. Makers measure a little more exactly than pixels are square.
inline double PixelRatio(double height, double width) {
  const double ratio = height / width;
  return std::abs(ratio - 1) < 0.01 ? 1 : ratio;
}

// How one frame is to be shown: what a presentation state says of it, or the request for a picture.
// The default is the whole image, upright, in the window of DefaultPresentation.
struct Presentation {
  double WindowCenter = 0;  // in modality values
  double WindowWidth = 0;
  bool ClampedWindow = false;  // the window begins at 0 whatever its center
  std::string VOILUTFunction;  // "SIGMOID", or a straight line
  TLUTSequence VOILUT;         // takes the place of the window's function, and moves with it

  bool Inverse = false;          // high values are dark
  TLUTSequence PresentationLUT;  // where there is none, that of the image counts

  std::optional<TFloat64Rect> DisplayedArea;  // last column and row included; none: the whole image
  double AspectRatio = 1;                     // height of a pixel by its width
  int RotationAngle = 0;                      // degrees clockwise, before the flip
  bool HFlip = false;

  std::vector<TZRFilterInfo> Filters;
  double UnsharpMaskDegree = 0;               // how much details are brought out
  std::optional<TRect> UnsharpMaskPart = {};  // only there, in pixels of the image
  double SharpnessDegree = 0;                 // how much grays go where the pixels are, from 0 to 1
  std::vector<TZRColorMapEntry> ColorMappingPalette;  // empty: gray stays gray
  std::vector<OverlayBits> Overlays;                  // besides those of the image

  // Shows the image through a table, in the window over which that lies.
  void UseVOILUT(TLUTSequence table) {
    WindowWidth = table.LUTEntries();
    WindowCenter = table.LUTMinPixel + WindowWidth / 2;
    VOILUT = std::move(table);
  }
};

}  // namespace station
