#pragma once

#include "imaging/layers/annotation_layout.h"

namespace station {

// What small signs in a top corner tell of a picture.
struct PictureIcons {
  int ToolIconWidth = 0;  // of the front end; 0: nothing tells whether the picture is selected
  bool Selected = false;
  bool SelectAll = false;  // of several frames, all are
  bool Locked = false;
  bool KeyImage = false;
};

// Where the sign of the selection is; empty where there is none.
TRect SelectionIcon(const PictureIcons& icons, double zoom, bool is_right, TPoint picture);

// Leaves texts the room beside them, or below them in a narrow picture.
void DrawIcons(Canvas& canvas, const PictureIcons& icons, double zoom, bool is_right,
               TAnnotationCalc& texts);

}  // namespace station
