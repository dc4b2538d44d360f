#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "imaging/layers/draw_object.h"

namespace station {

// A text of a presentation state in its box, or else near its anchor, to which an arrow may point.
// Its points are the corners of the written text, and the anchor.
class TZRTextDrawObject : public TZRDrawObject {
 public:
  TZRTextDrawObject(GraphicLayerOf layer, std::weak_ptr<quennic::DVPSTextObject> text)
      : TZRDrawObject(std::move(layer)), text_(std::move(text)) {}

  void Draw(Canvas& canvas, const Viewport& viewport) const override;

  // Where it stands in the picture. Nothing for one that isn't shown.
  std::optional<TFloat64Rect> Bounds(const Viewport& viewport) const;

  std::vector<MenuItem> MenuItems(const Viewport& viewport) const override;
  void Choose(const Viewport& viewport, MenuCommand command, std::string_view text) override;

 private:
  // Null for one that isn't shown.
  std::shared_ptr<quennic::DVPSTextObject> Stored() const;
  void AddArrow(const Viewport& viewport, quennic::DVPSTextObject& text);

  TFloat64PointArray Points(const Viewport& viewport) const override;
  void SetPoints(const Viewport& viewport, const TFloat64PointArray& points) override;
  TZRHitInfo HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                      TFloat64Point at) const override;
  SelectionMarks Marks(const TFloat64PointArray& points) const override;

  bool Has(const quennic::DVPSTextObject& text) const override;

  std::weak_ptr<quennic::DVPSTextObject> text_;
};

}  // namespace station
