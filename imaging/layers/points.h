#pragma once

#include "imaging/layers/figures.h"

namespace station {

class TZRPointObject : public TZRGraphicDrawObject {
  using TZRGraphicDrawObject::TZRGraphicDrawObject;
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const override;
};

// An arrow from its first point past the second to the edge of the picture.
class TZRPlumblineObject : public TZRGraphicDrawObject {
  using TZRGraphicDrawObject::TZRGraphicDrawObject;
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const override;
};

}  // namespace station
