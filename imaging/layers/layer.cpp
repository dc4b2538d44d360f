#include "imaging/layers/layer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace station {
namespace {

bool Takes(const Grip& grip, std::size_t point) {
  return grip.Points >> std::min<std::size_t>(point, 31) & 1;
}

// Where a place between two edges comes to lie between the new ones. Edges that were one stay.
double Stretched(double place, double first, double last, double new_first, double new_last) {
  return last > first ? new_first + (place - first) / (last - first) * (new_last - new_first)
                      : place;
}

void Pull(double& first, double& last, int edge, double distance) {
  if (edge < 0) first += distance;
  if (edge > 0) last += distance;
}

TFloat64Rect HandleAt(TFloat64Point place, double zoom) {
  const TFloat64Point half_size{3 * zoom, 3 * zoom};
  const TFloat64Point first = place - half_size, last = place + half_size;
  return {first.X, first.Y, last.X, last.Y};
}

// Not from the place of the picture, whose sides are whole pixels.
double PixelRatioOf(const PresentationGeometry& geometry) {
  const TFloat64Point scale = ImageScale(geometry);
  return static_cast<float>(scale.Y / scale.X);  // without the noise of the scales
}

TFloat64PointArray Closed(const TFloat64Rect& rect) {
  const auto corners = RectToPoints(rect);
  TFloat64PointArray line(corners.begin(), corners.end());
  line.push_back(corners[0]);
  return line;
}

}  // namespace

TFloat64Point Viewport::ToPicture(TFloat64Point stored, bool display_units) const {
  if (!display_units) return Coordinator.ImageToControl(stored);
  return {Shown.Left + stored.X * (Shown.Right - Shown.Left),
          Shown.Top + stored.Y * (Shown.Bottom - Shown.Top)};
}

TFloat64Point Viewport::ToStored(TFloat64Point place, bool display_units) const {
  if (!display_units) return Coordinator.ControlToImage(place);
  return {(place.X - Shown.Left) / (Shown.Right - Shown.Left),
          (place.Y - Shown.Top) / (Shown.Bottom - Shown.Top)};
}

TFloat64Point Viewport::ToMeasured(TFloat64Point place) const {
  constexpr double kSteps = 1 << 20;  // of a pixel: as fine as a state stores places
  const TFloat64Point point = Coordinator.ControlToImage(place) * kSteps;
  return {std::rint(point.X) / kSteps, std::rint(point.Y) / kSteps};
}

Viewport ViewportOf(const PresentationGeometry& geometry,
                    const std::optional<TFloat64Rect>& displayed_area, TPoint drawn, TPoint image,
                    const OutputArea& output) {
  Viewport viewport;
  viewport.Coordinator = {geometry, drawn, image};
  viewport.PixelRatio = PixelRatioOf(geometry);
  TFloat64Rect area(0, 0, image.X, image.Y);
  if (displayed_area) {
    area = *displayed_area;
    ++area.Right;  // to the far corner of the last pixel
    ++area.Bottom;
  }
  std::array<TFloat64Point, 4> corners = RectToPoints(area);
  for (TFloat64Point& corner : corners) corner = viewport.Coordinator.ImageToControl(corner);
  viewport.Shown = BoundsOfFloat64Points(corners);
  viewport.Region = {0, 0, double(output.Width), double(output.Height)};
  return viewport;
}

std::uint32_t Viewport::ColorOfGray(std::uint16_t gray) const {
  return Stored ? ColorOfStoredValue(Stored->At(gray)) : Bitmap::FromGray(gray >> 8);
}

TZRHitInfo TZRCustomLayer::HitTest(const Viewport& viewport, TFloat64Point at) const {
  if (viewport.HitMode == hmDisabled) return {};
  const TFloat64PointArray points = Points(viewport);
  if (points.empty()) return {};
  if (const auto handle = FindHandle(viewport, points, 0, at)) return {hkHitSelected, 0, *handle};

  TZRHitInfo hit = HitShape(viewport, points, at);
  if (hit.HitKind == hkHitInside && viewport.HitMode == hmDisableHitInside) hit = {};
  const bool is_near_handle =
      FindHandle(viewport, points, viewport.SelectionTolerance, at).has_value();
  if (is_near_handle || (Selected() && hit.HitKind != hkHitNone)) hit.HitKind = hkHitSelected;
  return hit;
}

// What the first handle there takes hold of. Only a selected layer has handles.
std::optional<Grip> TZRCustomLayer::FindHandle(const Viewport& viewport,
                                               const TFloat64PointArray& points, double tolerance,
                                               TFloat64Point at) const {
  if (!Selected()) return {};
  for (const auto& [place, takes] : Marks(points).Handles) {
    if (PtInRectTolerance(at, HandleAt(place, viewport.ZoomFactor), tolerance)) return takes;
  }
  return {};
}

void TZRCustomLayer::DrawSelection(Canvas& canvas, const Viewport& viewport) const {
  if (!Selected()) return;
  const TFloat64PointArray points = Points(viewport);
  if (points.empty()) return;
  constexpr std::uint32_t kBlack = 0, kWhite = 0xFFFFFF;
  const SelectionMarks marks = Marks(points);
  for (const TFloat64PointArray& line : marks.Lines) {
    canvas.Polyline(line, {.Color = kWhite, .Width = 1, .Shadow = false});
    canvas.Polyline(line, {.Color = kBlack, .Width = 1, .Dotted = true, .Shadow = false});
  }
  for (const Handle& handle : marks.Handles) {
    const TFloat64PointArray square = Closed(HandleAt(handle.Place, viewport.ZoomFactor));
    canvas.Polyline(square, {.Color = kWhite, .Width = 1, .Filled = true, .Shadow = false});
    canvas.Polyline(square, {.Color = kBlack, .Width = 1, .Shadow = false});
  }
}

void TZRCustomLayer::MouseDown(const Viewport& viewport, TFloat64Point at, bool extends) {
  const TZRHitInfo hit = HitTest(viewport, at);
  if (hit.HitKind == hkHitNone || hit.Takes == Grip()) return;
  const TFloat64PointArray points = Points(viewport);
  if (FindHandle(viewport, points, 0, at)) return Hold(points, hit.Takes, at);
  selected_ = (extends ? selected_ : 0) | hit.Takes.Points;
  Hold(points, {.Points = selected_}, at);
}

void TZRCustomLayer::BeginDrag(const Viewport& viewport, TFloat64Point at) {
  if (Selected()) Hold(Points(viewport), {.Points = selected_}, at);
}

void TZRCustomLayer::Hold(TFloat64PointArray points, const Grip& grip, TFloat64Point at) {
  pressed_ = std::move(points);
  pressed_at_ = at;
  grip_ = grip;
  changed_ = false;
}

void TZRCustomLayer::MouseMove(const Viewport& viewport, TFloat64Point at) {
  if (!IsDragging()) return;
  TFloat64PointArray points = pressed_;
  const TFloat64Point way = at - pressed_at_;
  for (std::size_t i = 0; i < points.size(); ++i) {
    if (Takes(grip_, i)) points[i] = points[i] + way;
  }
  if (grip_.X != 0 || grip_.Y != 0) {
    TFloat64Rect frame = Frame(pressed_);
    Pull(frame.Left, frame.Right, grip_.X, way.X);
    Pull(frame.Top, frame.Bottom, grip_.Y, way.Y);
    const bool is_flat =
        (grip_.X != 0 && frame.Left == frame.Right) || (grip_.Y != 0 && frame.Top == frame.Bottom);
    if (is_flat) return;  // could never be stretched again
    NormalizeRect(frame);
    Stretch(points, frame);
  }
  SetPoints(viewport, points);
  changed_ = true;
}

bool TZRCustomLayer::MouseUp(const Viewport& viewport) {
  pressed_.clear();
  if (!std::exchange(changed_, false)) return false;
  Complete(viewport);
  return true;
}

std::vector<MenuItem> TZRCustomLayer::MenuItems(const Viewport&) const {
  return {{MenuCommand::Delete, "Delete"}};
}

void TZRCustomLayer::Choose(const Viewport&, MenuCommand command, std::string_view) {
  if (command == MenuCommand::Delete) Delete();
}

TFloat64Rect TZRCustomLayer::Frame(const TFloat64PointArray& points) const {
  return BoundsOfFloat64Points(points);
}

void TZRCustomLayer::Stretch(TFloat64PointArray& points, const TFloat64Rect& frame) const {
  const TFloat64Rect old = Frame(points);
  for (TFloat64Point& point : points) {
    point = {Stretched(point.X, old.Left, old.Right, frame.Left, frame.Right),
             Stretched(point.Y, old.Top, old.Bottom, frame.Top, frame.Bottom)};
  }
}

TZRCustomLayer::SelectionMarks TZRCustomLayer::Marks(const TFloat64PointArray& points) const {
  const TFloat64Rect frame = Frame(points);
  const TFloat64Point middle = MidPoint(frame.TopLeft(), frame.BottomRight());
  const double columns[] = {frame.Left, middle.X, frame.Right};
  const double rows[] = {frame.Top, middle.Y, frame.Bottom};
  SelectionMarks marks{{Closed(frame)}, {}};
  for (const auto& [x, y] :
       {std::pair(-1, -1), {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}}) {
    marks.Handles.push_back({{columns[x + 1], rows[y + 1]}, {.X = x, .Y = y}});
  }
  return marks;
}

}  // namespace station
