#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "imaging/layers/layer.h"

namespace quennic {
class DVPSTextObject;
}

namespace station {

// A text of a presentation state in its box, or else near its anchor, to which an arrow may point.
class TZRTextDrawObject : public TZRCustomLayer {
 public:
  TZRTextDrawObject(std::shared_ptr<const quennic::DVPSTextObject> text,
                    std::optional<std::uint32_t> color)
      : text_(std::move(text)), color_(color) {}

  void Draw(Canvas& canvas, const Viewport& viewport) const override;

 private:
  std::optional<TFloat64Rect> Box(const Viewport& viewport) const;
  std::optional<TFloat64Point> Anchor(const Viewport& viewport) const;

  std::shared_ptr<const quennic::DVPSTextObject> text_;
  std::optional<std::uint32_t> color_;
};

}  // namespace station
