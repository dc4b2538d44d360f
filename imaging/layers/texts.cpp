#include "imaging/layers/texts.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "dicomlib/pstate/graphic_objects.h"
#include "foundation/text.h"

namespace station {
namespace {

bool Touches(const TFloat64Rect& a, const TFloat64Rect& b) {
  return a.Left <= b.Right && a.Right >= b.Left && a.Top <= b.Bottom && a.Bottom >= b.Top;
}

TFloat64Rect PlaceInBox(TPoint size, const TFloat64Rect& box, TextAlignment alignment) {
  double left = box.Left;
  if (alignment == TextAlignment::Right) left = box.Right - size.X;
  if (alignment == TextAlignment::Center) left = (box.Left + box.Right - size.X) / 2;
  return {left, box.Top, left + size.X, box.Top + size.Y};
}

// Beside the anchor, where there is room for all of the text: below, above, to the right or left.
// It must not cover what the arrow points at, and goes with it where that is out of sight.
TFloat64Rect PlaceAtAnchor(TPoint size, TFloat64Point anchor, const TFloat64Rect& region) {
  constexpr double kDistance = 25, kArrow = 12;
  const TFloat64Point half(size.X / 2.0, size.Y / 2.0);
  const double beside = std::max(kDistance, half.X + kArrow);
  const double below = std::max(kDistance, half.Y + kArrow);
  TFloat64Rect middle(anchor.X - half.X, anchor.Y - half.Y, anchor.X + half.X, anchor.Y + half.Y);
  if (!PtInRectTolerance(anchor, region, 1)) {
    const TFloat64Point way = anchor - MidPoint(region.TopLeft(), region.BottomRight());
    CenterRectAt(
        middle, anchor + TFloat64Point(std::copysign(half.X, way.X), std::copysign(half.Y, way.Y)));
    return middle;
  }
  const auto [across, down] = WayInto(region, middle);
  const TFloat64Point offsets[] = {{0, below},  {0, -below},  {across, below}, {across, -below},
                                   {beside, 0}, {-beside, 0}, {beside, down},  {-beside, down}};
  for (const TFloat64Point offset : offsets) {
    TFloat64Rect placed = middle;
    OffsetRectByPoint(placed, offset);
    if (IsWithin(region, placed)) return placed;
  }
  // Of a text that is too wide for the picture, the beginning is seen.
  const bool has_room_below = middle.Bottom + below <= region.Bottom;
  OffsetRectByPoint(middle,
                    TFloat64Point(region.Left - middle.Left, has_room_below ? below : -below));
  return middle;
}

// What stands for no text beside an arrow, since other viewers refuse one that is empty.
constexpr const char* kArrowAlone = "\r";

std::string_view Written(const quennic::DVPSTextObject& text) {
  const char* const written = text.getText();
  return written ? written : "";
}

bool CountsInDisplayUnits(const quennic::DVPSTextObject& text) {
  return text.getBoundingBoxAnnotationUnits() == QUENNIC_UNITS_DISPLAY;
}

std::optional<TFloat64Rect> Box(const quennic::DVPSTextObject& text, const Viewport& viewport) {
  if (!text.haveBoundingBox()) return {};
  const bool display_units = CountsInDisplayUnits(text);
  const auto first = text.getBoundingBoxTLHC(), last = text.getBoundingBoxBRHC();
  return BoundsOfFloat64Points(std::array{viewport.ToPicture({first.x, first.y}, display_units),
                                          viewport.ToPicture({last.x, last.y}, display_units)});
}

std::optional<TFloat64Point> Anchor(const quennic::DVPSTextObject& text, const Viewport& viewport) {
  if (!text.haveAnchorPoint()) return {};
  const auto anchor = text.getAnchorPoint();
  return viewport.ToPicture({anchor.x, anchor.y},
                            text.getAnchorPointAnnotationUnits() == QUENNIC_UNITS_DISPLAY);
}

quennic::DVPSTextObject::Point ToStored(const Viewport& viewport, TFloat64Point place,
                                        bool display_units) {
  const TFloat64Point stored = viewport.ToStored(place, display_units);
  return {static_cast<float>(stored.X), static_cast<float>(stored.Y)};
}

void SetBox(const Viewport& viewport, const TFloat64Rect& box, quennic::DVPSTextObject& text) {
  const bool display_units = CountsInDisplayUnits(text);
  text.setBoundingBox(ToStored(viewport, box.TopLeft(), display_units),
                      ToStored(viewport, box.BottomRight(), display_units),
                      text.getBoundingBoxAnnotationUnits(),
                      text.getBoundingBoxHorizontalJustification());
}

// As it is stored: a picture that is turned shows a box in another shape.
void MoveBox(const Viewport& viewport, TFloat64Point from, TFloat64Point to,
             quennic::DVPSTextObject& text) {
  const bool display_units = CountsInDisplayUnits(text);
  const TFloat64Point way =
      viewport.ToStored(to, display_units) - viewport.ToStored(from, display_units);
  const auto moved = [&](quennic::DVPSTextObject::Point corner) {
    return quennic::DVPSTextObject::Point{static_cast<float>(corner.x + way.X),
                                          static_cast<float>(corner.y + way.Y)};
  };
  text.setBoundingBox(moved(text.getBoundingBoxTLHC()), moved(text.getBoundingBoxBRHC()),
                      text.getBoundingBoxAnnotationUnits(),
                      text.getBoundingBoxHorizontalJustification());
}

// Where a text is written.
struct Writing {
  TFloat64Rect Place;
  TextAlignment Alignment = TextAlignment::Left;
};
std::optional<Writing> PlaceText(const quennic::DVPSTextObject& text, const Viewport& viewport,
                                 Canvas& canvas) {
  const std::optional<TFloat64Rect> box = Box(text, viewport);
  const std::optional<TFloat64Point> anchor = Anchor(text, viewport);
  if (!box && !anchor) return {};
  const TPoint size = canvas.Measure(Written(text), viewport.Font);
  if (!box) return Writing{PlaceAtAnchor(size, *anchor, viewport.Region)};
  TextAlignment alignment = TextAlignment::Left;
  if (size.X < box->Right - box->Left) {
    const std::int32_t stored = text.getBoundingBoxHorizontalJustification();
    if (stored == QUENNIC_TEXT_RIGHT) alignment = TextAlignment::Right;
    if (stored == QUENNIC_TEXT_CENTER) alignment = TextAlignment::Center;
  }
  return Writing{PlaceInBox(size, *box, alignment), alignment};
}

// What can be grabbed: the corners of the text, the anchor, or all of it by its arrow.
constexpr std::uint32_t kText = 0b11, kAnchor = ~kText;

TFloat64Rect TextOf(const TFloat64PointArray& points) {
  return BoundsOfFloat64Points(std::span(points).first(2));
}

TFloat64Rect AroundAnchor(TFloat64Point anchor) {
  constexpr double kReach = 10;
  return {anchor.X - kReach, anchor.Y - kReach, anchor.X + kReach, anchor.Y + kReach};
}

TFloat64PointArray Outline(const TFloat64Rect& rect) {
  const auto corners = RectToPoints(rect);
  TFloat64PointArray line(corners.begin(), corners.end());
  line.push_back(corners[0]);
  return line;
}

}  // namespace

std::shared_ptr<quennic::DVPSTextObject> TZRTextDrawObject::Stored() const {
  auto text = text_.lock();
  const bool is_shown =
      text && text->getShowText() && (!Written(*text).empty() || text->anchorPointIsVisible());
  return is_shown ? text : nullptr;
}

void TZRTextDrawObject::Draw(Canvas& canvas, const Viewport& viewport) const {
  const auto text = Stored();
  const auto writing = text ? PlaceText(*text, viewport, canvas) : std::nullopt;
  if (!writing) return;
  const auto& [place, alignment] = *writing;
  const auto anchor = text->anchorPointIsVisible() ? Anchor(*text, viewport) : std::nullopt;
  const std::array ends{place.TopLeft(), place.BottomRight(), anchor.value_or(place.TopLeft())};
  if (!Touches(BoundsOfFloat64Points(ends), viewport.Region)) return;
  const std::uint32_t color = ColorIn(viewport);
  canvas.Text(Written(*text), place.TopLeft(), alignment, viewport.Font, color);
  if (viewport.Labels) viewport.Labels->push_back(place);

  if (!anchor || PtInRectTolerance(*anchor, place, 0)) return;
  const TFloat64Point middle = MidPoint(place.TopLeft(), place.BottomRight());
  // A text may be too narrow to have an edge on the way.
  const TFloat64Point tail = RayExitPointOfRect(place, {middle, *anchor}).value_or(middle);
  constexpr double kHead = 7;
  canvas.Arrow(tail, *anchor, kHead * viewport.ZoomFactor,
               {.Color = color, .Width = viewport.LineWidth()});
}

std::optional<TFloat64Rect> TZRTextDrawObject::Bounds(const Viewport& viewport) const {
  const TFloat64PointArray points = Points(viewport);
  if (points.empty()) return {};
  return TextOf(points);
}

TFloat64PointArray TZRTextDrawObject::Points(const Viewport& viewport) const {
  const auto text = Stored();
  if (!text) return {};
  Bitmap pixel(1, 1, Bitmap::Format::Color);
  Canvas canvas(pixel);  // only measures the text
  const auto writing = PlaceText(*text, viewport, canvas);
  if (!writing) return {};
  TFloat64PointArray points{writing->Place.TopLeft(), writing->Place.BottomRight()};
  if (text->anchorPointIsVisible()) {
    if (const auto anchor = Anchor(*text, viewport)) points.push_back(*anchor);
  }
  return points;
}

// The box keeps its size, and the anchor its units. A text without a box follows its anchor, and
// gets one when it is moved away from there.
void TZRTextDrawObject::SetPoints(const Viewport& viewport, const TFloat64PointArray& points) {
  const auto text = Stored();
  if (!text) return;
  const bool takes_anchor = SelectedPoints() & kAnchor && points.size() > 2;
  if (SelectedPoints() & kText && (text->haveBoundingBox() || !takes_anchor)) {
    if (!text->haveBoundingBox()) SetBox(viewport, TextOf(Points(viewport)), *text);
    MoveBox(viewport, Points(viewport)[0], points[0], *text);
  }
  if (takes_anchor) {
    const std::int32_t units = text->getAnchorPointAnnotationUnits();
    text->setAnchorPoint(ToStored(viewport, points[2], units == QUENNIC_UNITS_DISPLAY), units,
                         /*visible=*/true);
  }
}

TZRHitInfo TZRTextDrawObject::HitShape(const Viewport&, const TFloat64PointArray& points,
                                       TFloat64Point at) const {
  const TFloat64Rect text = TextOf(points);
  std::uint32_t taken = PtInRectTolerance(at, text, 0) ? kText : 0;
  if (points.size() > 2) {
    constexpr double kReach = 4;  // of the arrow
    if (PtInRectTolerance(at, AroundAnchor(points[2]), 0)) taken |= kAnchor;
    const TFloat64Point middle = MidPoint(text.TopLeft(), text.BottomRight());
    if (taken == 0 && PtNearSegment(at, middle, points[2], kReach)) taken = kText | kAnchor;
  }
  if (taken == 0) return {};
  return {hkHitOn, 0, {taken}};
}

TZRCustomLayer::SelectionMarks TZRTextDrawObject::Marks(const TFloat64PointArray& points) const {
  SelectionMarks marks;
  if (SelectedPoints() & kText) marks.Lines.push_back(Outline(TextOf(points)));
  if (SelectedPoints() & kAnchor && points.size() > 2)
    marks.Lines.push_back(Outline(AroundAnchor(points[2])));
  return marks;
}

std::vector<MenuItem> TZRTextDrawObject::MenuItems(const Viewport&) const {
  const auto text = Stored();
  if (!text) return {};
  const std::string_view written = Written(*text);
  std::vector<MenuItem> items{
      {MenuCommand::EditText, "", {}, std::string(written == kArrowAlone ? "" : written)}};
  if (!text->haveAnchorPoint()) {
    items.push_back({MenuCommand::AddArrow, "Add Arrow"});
  } else {
    items.push_back(text->anchorPointIsVisible() ? MenuItem{MenuCommand::HideArrow, "Hide Arrow"}
                                                 : MenuItem{MenuCommand::ShowArrow, "Show Arrow"});
    items.push_back({MenuCommand::RemoveArrow, "Remove Arrow"});
  }
  items.push_back({MenuCommand::Delete, "Delete"});
  return items;
}

void TZRTextDrawObject::Choose(const Viewport& viewport, MenuCommand command,
                               std::string_view new_text) {
  const auto text = Stored();
  if (!text) return;
  const auto set_visible = [&](bool visible) {
    text->setAnchorPoint(text->getAnchorPoint(), text->getAnchorPointAnnotationUnits(), visible);
  };
  switch (command) {
    case MenuCommand::EditText:
      if (!Trim(new_text).empty()) {
        text->setText(std::string(new_text).c_str());
      } else if (text->anchorPointIsVisible()) {  // or nobody would find it again
        text->setText(kArrowAlone);
      }
      break;
    case MenuCommand::AddArrow:
      AddArrow(viewport, *text);
      break;
    case MenuCommand::ShowArrow:
      set_visible(true);
      break;
    case MenuCommand::HideArrow:
      set_visible(false);
      break;
    case MenuCommand::RemoveArrow:
      if (Trim(Written(*text)).empty()) {
        Delete();
        return SetSelected(false);
      }
      if (!text->haveBoundingBox()) SetBox(viewport, TextOf(Points(viewport)), *text);  // it stays
      text->removeAnchorPoint();
      break;
    default:
      TZRDrawObject::Choose(viewport, command, new_text);
  }
}

// Its head is above the left end of the text, or on the other side where the picture ends before.
void TZRTextDrawObject::AddArrow(const Viewport& viewport, quennic::DVPSTextObject& text) {
  const std::optional<TFloat64Rect> box = Box(text, viewport);
  if (!box || text.haveAnchorPoint()) return;
  const auto beside = [](double first, double last, double room_first, double room_last) {
    const double distance = (last - first) / 2;
    return first - distance >= room_first ? first - distance : std::min(last + distance, room_last);
  };
  const TFloat64Rect& room = viewport.Region;
  const TFloat64Rect written = TextOf(Points(viewport));  // which can be larger than its box
  const TFloat64Point head{
      beside(box->Left, std::max(box->Right, written.Right), room.Left, room.Right),
      beside(box->Top, std::max(box->Bottom, written.Bottom), room.Top, room.Bottom)};
  text.setAnchorPoint(ToStored(viewport, head, /*display_units=*/false), QUENNIC_UNITS_PIXEL,
                      /*visible=*/true);
}

bool TZRTextDrawObject::Has(const quennic::DVPSTextObject& text) const {
  return text_.lock().get() == &text;
}

}  // namespace station
