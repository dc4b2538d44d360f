#pragma once

#include "imaging/layers/figures.h"

namespace station {

// It can be moved as a whole only.
class TZRPointObject : public TZRGraphicDrawObject {
 public:
  using TZRGraphicDrawObject::TZRGraphicDrawObject;

 private:
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const override;
  TZRHitInfo HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                      TFloat64Point at) const override;
  SelectionMarks Marks(const TFloat64PointArray& points) const final;
  bool Measures() const final { return false; }
};

// An arrow from its first point past the second to the edge of the picture.
class TZRPlumblineObject : public TZRPointObject {
 public:
  using TZRPointObject::TZRPointObject;

  void Complete(const Viewport& viewport) override;
  std::vector<TFloat64Line> Segments(const Viewport& viewport) const override;

 private:
  void DrawShape(Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
                 const Stroke& stroke) const override;
  TZRHitInfo HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                      TFloat64Point at) const override;
};

}  // namespace station
