#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "imaging/layers/layer.h"

namespace quennic {
class DVPSGraphicObject;
class DVPSTextObject;
class TPresentationState;
}  // namespace quennic

namespace station {

// The graphic layer of a presentation state that something lies on.
struct GraphicLayerOf {
  std::weak_ptr<quennic::TPresentationState> State;
  int Number = 0;                        // each layer has its own
  std::optional<std::uint32_t> Color{};  // that it recommends
};

// How far a rectangle must go to lie in the room; its left and upper edges come first.
TFloat64Point WayInto(const TFloat64Rect& room, const TFloat64Rect& rect);
bool IsWithin(const TFloat64Rect& room, const TFloat64Rect& rect);

// Where a label may stand, and how far down the next row is; less than 0: up.
struct LabelPlace {
  TFloat64Rect Place;
  double Row;
};
// The first of these places, or up to two rows beside them, where the label covers the fewest
// others and lines. What lies around its own figure doesn't count. None where the picture has no
// room.
std::optional<TFloat64Rect> ChoosePlace(std::initializer_list<LabelPlace> places,
                                        const Viewport& viewport,
                                        const std::optional<TFloat64Rect>& figure = {});

// What people drew or wrote on an image: a text, or a figure with the text that belongs to it.
class TZRDrawObject : public TZRCustomLayer {
 public:
  explicit TZRDrawObject(GraphicLayerOf layer) : layer_(std::move(layer)) {}

  // Its name; empty once the state has lost the object.
  std::string GraphicLayer() const;
  // Which images show the object stays as it is. Its layers must be read anew, to have its color.
  void MoveToGraphicLayer(const std::string& name);
  int GraphicLayerNumber() const { return layer_.Number; }

  void Delete() override;
  // Hides the mark until ShowHiddenMarks. The state doesn't store this.
  void Hide();

 protected:
  std::shared_ptr<quennic::TPresentationState> State() const { return layer_.State.lock(); }
  std::uint32_t ColorIn(const Viewport& viewport) const;

  // Whether it is shown by this layer, or belongs to what is, and goes where that goes.
  virtual bool Has(const quennic::DVPSGraphicObject&) const { return false; }
  virtual bool Has(const quennic::DVPSTextObject& text) const = 0;

 private:
  template <class Hand>
  void TakeOut(quennic::TPresentationState& state, Hand hand);

  GraphicLayerOf layer_;
};

}  // namespace station
