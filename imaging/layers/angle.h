#pragma once

#include "imaging/layers/figures.h"

namespace station {

// Two arms: the end of one, the vertex, the end of the other. The angle stands at the vertex.
class TZRAngleObject : public TZRGraphicDrawObject {
  using TZRGraphicDrawObject::TZRGraphicDrawObject;
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const override;
  void DrawAnnotation(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                      std::uint32_t color) const override;
};

}  // namespace station
