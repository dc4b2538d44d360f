#pragma once

#include <string>

#include "dicom/image/plane.h"
#include "imaging/layers/annotation_layout.h"
#include "imaging/layers/layer.h"
#include "imaging/spine_labels.h"

namespace station {

// What a frame shows of a spine, and how that is written on it.
struct ShownSpine {
  const TZRImagePlane& Plane;
  int Frame = 0;
  const TZRSpineLabelingModel& Labels;
  const TZRSpineLabelingLookAndFeel& Look;
  double Zoom = 1;  // of crosses and arrows, as the viewport's font is enlarged
};

// Writes on a sagittal frame what each vertebra is called; one that isn't marked to its end yet
// gets a cross. An axial frame gets the name of what it cuts at its upper edge, below the texts
// that stand there. Frames in other directions get nothing. Later texts find room beside the names.
void DrawSpineLabels(Canvas& canvas, const Viewport& viewport, const ShownSpine& spine,
                     TAnnotationCalc& texts);

// The vertebra that an axial frame cuts, or the two that it passes between, as "L4\L5". Empty
// where it cuts none.
std::string GetAxialLabel(const ShownSpine& spine);

}  // namespace station
