#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/geometry.h"
#include "imaging/layers/layer.h"

namespace quennic {
class DVPSGraphicObject;
class TPresentationState;
}  // namespace quennic

namespace station {

// Compares two widths, those of the heart and of the chest. Each is a figure of its own.
class TZRCTRObject : public TZRCustomLayer {
 public:
  using Figure = std::shared_ptr<const quennic::DVPSGraphicObject>;
  TZRCTRObject(Figure first, Figure second, std::optional<std::uint32_t> color)
      : first_(std::move(first)), second_(std::move(second)), color_(color) {}

  void Draw(Canvas& canvas, const Viewport& viewport) const override;

 private:
  Figure first_, second_;
  std::optional<std::uint32_t> color_;
};

// Distances and Cobb angles that people measured on a frame, in pixels of the image. Front ends
// draw them themselves.
struct MeasuredLines {
  std::vector<TFloat64Line> Distances;
  std::vector<std::pair<TFloat64Line, TFloat64Line>> CobbAngles;
};
MeasuredLines ReadMeasuredLines(quennic::TPresentationState& state,
                                std::string_view sop_instance_uid, int number);

}  // namespace station
