#include "imaging/layers/texts.h"

#include <algorithm>
#include <array>

#include "dicomlib/pstate/graphic_objects.h"

namespace station {
namespace {

bool Contains(const TFloat64Rect& outer, const TFloat64Rect& inner) {
  return inner.Left >= outer.Left && inner.Top >= outer.Top && inner.Right <= outer.Right &&
         inner.Bottom <= outer.Bottom;
}

bool Touches(const TFloat64Rect& a, const TFloat64Rect& b) {
  return a.Left <= b.Right && a.Right >= b.Left && a.Top <= b.Bottom && a.Bottom >= b.Top;
}

TFloat64Rect PlaceInBox(TPoint size, const TFloat64Rect& box, TextAlignment alignment) {
  double left = box.Left;
  if (alignment == TextAlignment::Right) left = box.Right - size.X;
  if (alignment == TextAlignment::Center) left = (box.Left + box.Right - size.X) / 2;
  return {left, box.Top, left + size.X, box.Top + size.Y};
}

// Shifts one axis of a rectangle into a region.
double Inward(double first, double last, double region_first, double region_last) {
  if (first < region_first) return region_first - first;
  return last > region_last ? region_last - last : 0;
}

// Beside the anchor: below, above, to the right or left, where there is room for all of the text.
TFloat64Rect PlaceAtAnchor(TPoint size, TFloat64Point anchor, const TFloat64Rect& region) {
  constexpr double kDistance = 25;
  const TFloat64Rect middle(anchor.X - size.X / 2.0, anchor.Y - size.Y / 2.0,
                            anchor.X + size.X / 2.0, anchor.Y + size.Y / 2.0);
  const double across = Inward(middle.Left, middle.Right, region.Left, region.Right);
  const double down = Inward(middle.Top, middle.Bottom, region.Top, region.Bottom);
  const TFloat64Point offsets[] = {{0, kDistance},    {0, -kDistance},     {kDistance, 0},
                                   {-kDistance, 0},   {across, kDistance}, {across, -kDistance},
                                   {kDistance, down}, {-kDistance, down}};
  for (const TFloat64Point offset : offsets) {
    TFloat64Rect placed = middle;
    OffsetRectByPoint(placed, offset);
    if (Contains(region, placed)) return placed;
  }
  return middle;
}

}  // namespace

std::optional<TFloat64Rect> TZRTextDrawObject::Box(const Viewport& viewport) const {
  if (!text_->haveBoundingBox()) return {};
  const bool display_units = text_->getBoundingBoxAnnotationUnits() == QUENNIC_UNITS_DISPLAY;
  const auto first = text_->getBoundingBoxTLHC(), last = text_->getBoundingBoxBRHC();
  return BoundsOfFloat64Points(std::array{viewport.ToPicture({first.x, first.y}, display_units),
                                          viewport.ToPicture({last.x, last.y}, display_units)});
}

std::optional<TFloat64Point> TZRTextDrawObject::Anchor(const Viewport& viewport) const {
  if (!text_->haveAnchorPoint()) return {};
  const auto anchor = text_->getAnchorPoint();
  return viewport.ToPicture({anchor.x, anchor.y},
                            text_->getAnchorPointAnnotationUnits() == QUENNIC_UNITS_DISPLAY);
}

void TZRTextDrawObject::Draw(Canvas& canvas, const Viewport& viewport) const {
  const char* text = text_->getText();
  if (!text || !*text || !text_->getShowText()) return;
  const std::optional<TFloat64Rect> box = Box(viewport);
  const std::optional<TFloat64Point> anchor = Anchor(viewport);
  const bool is_seen = (box && Touches(*box, viewport.Region)) ||
                       (anchor && PtInRectTolerance(*anchor, viewport.Region, 1));
  if (!is_seen) return;

  const TPoint size = canvas.Measure(text, viewport.Font);
  TextAlignment alignment = TextAlignment::Left;
  if (box && size.X < box->Right - box->Left) {
    const std::int32_t stored = text_->getBoundingBoxHorizontalJustification();
    if (stored == QUENNIC_TEXT_RIGHT) alignment = TextAlignment::Right;
    if (stored == QUENNIC_TEXT_CENTER) alignment = TextAlignment::Center;
  }
  const TFloat64Rect place =
      box ? PlaceInBox(size, *box, alignment) : PlaceAtAnchor(size, *anchor, viewport.Region);
  const std::uint32_t color = color_.value_or(viewport.Color);
  canvas.Text(text, place.TopLeft(), alignment, viewport.Font, color);

  if (!anchor || !text_->anchorPointIsVisible() || PtInRectTolerance(*anchor, place, 0)) return;
  const TFloat64Point middle = MidPoint(place.TopLeft(), place.BottomRight());
  if (const auto edge = RayExitPointOfRect(place, {middle, *anchor})) {
    constexpr double kHead = 7;
    canvas.Arrow(*edge, *anchor, kHead, {.Color = color});
  }
}

}  // namespace station
