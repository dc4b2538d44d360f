#pragma once

#include "imaging/layers/lines.h"

namespace station {

// Two arms: the end of one, the vertex, the end of the other. The angle stands at the vertex.
class TZRAngleObject : public TZRLinesObject {
  using TZRLinesObject::TZRLinesObject;
  std::vector<TFloat64PointArray> Lines(const TFloat64PointArray& points) const override {
    return {points};
  }
  std::optional<Label> MakeLabel(Canvas& canvas, const Viewport& viewport,
                                 const TFloat64PointArray& points, LabelFor reader) const override;
};

}  // namespace station
