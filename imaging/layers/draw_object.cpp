#include "imaging/layers/draw_object.h"

#include <algorithm>

#include "dicomlib/pstate/presentation_state.h"

namespace station {
namespace {

double WayInto(double first, double last, double room_first, double room_last) {
  if (first < room_first) return room_first - first;
  return last > room_last ? room_last - last : 0;
}

}  // namespace

TFloat64Point WayInto(const TFloat64Rect& room, const TFloat64Rect& rect) {
  return {WayInto(rect.Left, rect.Right, room.Left, room.Right),
          WayInto(rect.Top, rect.Bottom, room.Top, room.Bottom)};
}

bool IsWithin(const TFloat64Rect& room, const TFloat64Rect& rect) {
  return WayInto(room, rect) == TFloat64Point();
}

std::optional<TFloat64Rect> ChoosePlace(std::initializer_list<LabelPlace> places,
                                        const Viewport& viewport,
                                        const std::optional<TFloat64Rect>& figure) {
  std::optional<TFloat64Rect> best;
  std::ptrdiff_t fewest = 0;
  for (const double rows : {0, 1, 2, -1, -2}) {
    for (auto [label, row] : places) {
      OffsetRectByPoint(label, TFloat64Point(0, rows * row));
      if (!IsWithin(viewport.Region, label)) continue;
      const auto covers = [&](const TFloat64Rect& other) {
        return RectsIntersect(label, other) && !(figure && IsWithin(other, *figure));
      };
      const TFloat64Rect inside(label.Left + 1, label.Top + 1, label.Right - 1, label.Bottom - 1);
      const auto strikes = [&](const TFloat64Line& line) {
        return LineIntersectsRect(inside, line);
      };
      const auto covered = (viewport.Labels ? std::ranges::count_if(*viewport.Labels, covers) : 0) +
                           std::ranges::count_if(viewport.Lines, strikes);
      if (best && covered >= fewest) continue;
      best = label;
      fewest = covered;
    }
  }
  return best;
}

std::uint32_t TZRDrawObject::ColorIn(const Viewport& viewport) const {
  constexpr std::uint32_t kWhite = 0xFFFFFF;
  std::uint32_t color = layer_.Color.value_or(viewport.IsGray ? kWhite : viewport.Color);
  // Red and blue are hardly seen among grays.
  if (viewport.IsGray && color != (color & 0xFF) * 0x10101) color = kWhite;
  if (viewport.Stored) return viewport.ColorOfGray((color & 0xFF) * 0x101);
  return viewport.IsColorForAll ? viewport.Color : viewport.Inverted(color);
}

std::string TZRDrawObject::GraphicLayer() const {
  const auto state = State();
  if (!state) return {};
  const auto has = [this](const auto& object) { return Has(object); };
  for (const quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
    if (std::ranges::any_of(annotation.figures, has)) return annotation.layer;
  }
  // A figure's text may be elsewhere.
  for (const quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
    if (std::ranges::any_of(annotation.texts, has)) return annotation.layer;
  }
  return {};
}

// Hands over each object with the annotation that had it.
template <class Hand>
void TZRDrawObject::TakeOut(quennic::TPresentationState& state, Hand hand) {
  std::vector<std::shared_ptr<void>> taken;  // a figure must be there when its text is looked for
  // Copies of the lists: the hand may add to them.
  for (const auto& annotation : std::vector(state.annotations.shared())) {
    const auto take = [&](auto& objects) {
      for (const auto& object : std::vector(objects.shared())) {
        if (!Has(*object)) continue;
        objects.remove_if([&](const auto& other) { return &other == object.get(); });
        hand(*annotation, object);
        taken.push_back(object);
      }
    };
    take(annotation->figures);
    take(annotation->texts);
  }
}

void TZRDrawObject::MoveToGraphicLayer(const std::string& name) {
  const auto state = State();
  if (!state || GraphicLayer() == name) return;
  TakeOut(*state, [&]<class Object>(const auto& from, const std::shared_ptr<Object>& object) {
    state->annotations.annotation(name, from.images).template objects<Object>().append(object);
  });
}

void TZRDrawObject::Hide() {
  const auto state = State();
  if (!state) return;
  const auto hide = [this](auto& objects) {
    for (auto& object : objects) {
      if (Has(object)) object.visible = false;
    }
  };
  for (quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
    hide(annotation.texts);
    hide(annotation.figures);
  }
}

void TZRDrawObject::Delete() {
  if (const auto state = State()) {
    TakeOut(*state, [](const auto&, const auto&) {});
  }
}

}  // namespace station
