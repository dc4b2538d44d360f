#pragma once

#include <string>

#include "dicom/image/pixels.h"

namespace quennic {
class TPresentationState;
}

namespace station {

class TZRDicomImage;

enum TZRPresentationAlignment {
  plCenter,
  plLeftJustify,
  plRightJustify,
  plTopJustify,
  plBottomJustify
};

enum TPresentationSizeMode { DVPSD_scaleToFit, DVPSD_trueSize, DVPSD_magnify };

// Which part of a frame is seen, how large, and how it is turned.
struct TZRPSDisplayedAreaInfo {
  TPresentationSizeMode SizeMode = DVPSD_scaleToFit;
  TFloat64Rect DisplayedArea;     // of the upright frame, in pixels from 0, the last included
  double MagnificationRatio = 1;  // pixels of the screen by pixel, to magnify
  Float64Pair PresentationPixelSpacing;  // in mm, as on the patient where it is known
  double AspectRatio = 1;                // height of a pixel by its width
  bool AutoSize = false;                 // magnify as the screen's hanging says
  std::string FitToWidth;                // "FIT TO WIDTH": also where that cuts off some height

  int RotationAngle = 0;  // degrees clockwise, before the flip
  bool HFlip = false;

  bool operator==(const TZRPSDisplayedAreaInfo&) const = default;
};

// Where the frame is shown.
struct PresentationScreen {
  int Width = 0;  // pixels
  int Height = 0;
  TZRPresentationAlignment Alignment = plCenter;
  Float64Pair PixelSpacing;  // in mm; without it nothing can be shown in true size
  double TrueSizeZoomFactor = 1;
  double AutoSizeZoomFactor = 0;  // 0: none
};

// That of a presentation state for a frame, from 0; the whole frame where the state has none.
TZRPSDisplayedAreaInfo ReadDisplayedAreaInfo(quennic::TPresentationState& state,
                                             const TZRDicomImage& image, int frame);

// The part of a frame that fills the screen, also beyond the frame's edges: shown to fit, it has
// the size that the state asks for. What would be a few pixels only is shown to fit as it is.
TFloat64Rect GetActualDisplayedArea(const TZRPSDisplayedAreaInfo& info, int columns, int rows,
                                    const PresentationScreen& screen);

// Where an area goes in a frame that is turned clockwise by right angles, then mirrored; and back.
// The frame has this many columns and rows as it is upright.
TFloat64Rect TurnArea(TFloat64Rect area, int columns, int rows, int quarter_turns, bool flip);
TFloat64Rect UnturnArea(TFloat64Rect area, int columns, int rows, int quarter_turns, bool flip);

}  // namespace station
