#include "imaging/spine_painters.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace station {
namespace {

// Draws the labels of one frame.
struct SagittalPainter {
  Canvas& canvas;
  const Viewport& viewport;
  const ShownSpine& spine;
  TAnnotationCalc& texts;
  const double zoom = spine.Zoom > 0 ? spine.Zoom : 1;
  const Stroke stroke{.Color = viewport.Color, .Width = std::max(1.0, std::rint(zoom))};

  TFloat64Point ToPicture(const Float64Triple& place) const {
    constexpr TFloat64Point kMiddleOfPixel(0.5, 0.5);
    return viewport.Coordinator.ImageToControl(spine.Plane.GetProjection(place, spine.Frame) +
                                               kMiddleOfPixel);
  }

  void DrawCross(TFloat64Point p) const {
    const double arm = std::rint(3 * zoom);
    const std::array<TFloat64Point, 2> rising = {{{p.X - arm, p.Y + arm}, {p.X + arm, p.Y - arm}}};
    const std::array<TFloat64Point, 2> falling = {{{p.X - arm, p.Y - arm}, {p.X + arm, p.Y + arm}}};
    canvas.Polyline(rising, stroke);
    canvas.Polyline(falling, stroke);
  }

  bool IsInPicture(const TFloat64Rect& rect) const {
    return PtInRectTolerance(rect.TopLeft(), viewport.Region, 0) &&
           PtInRectTolerance(rect.BottomRight(), viewport.Region, 0);
  }

  // Beyond the arrow's tail, or beyond its head where the picture ends before.
  void MoveOffArrow(TFloat64Point tail, TFloat64Point head, TFloat64Rect& label) const {
    constexpr double kGap = 3;
    const auto exit = RayExitPointOfRect(label, {tail, head});
    if (!exit) return;
    const TFloat64Point away(tail.X - exit->X + (tail.X <= head.X ? -kGap : kGap),
                             tail.Y - exit->Y + (tail.Y <= head.Y ? -kGap : kGap));
    OffsetRectByPoint(label, away);
    if (!IsInPicture(label)) OffsetRectByPoint(label, head - tail - away * 2);
  }

  void DrawLabel(const std::string& label, TFloat64Point start, TFloat64Point end) const {
    const TPoint size = canvas.Measure(label, viewport.Font);
    const TFloat64Point middle = MidPoint(start, end);
    TFloat64Rect rect(0, 0, size.X, size.Y);
    if (spine.Look.ShowSpineLabelingArrows) {
      const TFloat64Point across(end.Y - start.Y, start.X - end.X);
      const double length = VectorLength(across), arrow = std::rint(30 * zoom);
      const TFloat64Point tail =
          middle + (length > 0 ? across * (arrow / length) : TFloat64Point(arrow, 0));
      canvas.Arrow(tail, middle, std::rint(4 * zoom), stroke);
      CenterRectAt(rect, tail);
      MoveOffArrow(tail, middle, rect);
    } else {
      CenterRectAt(rect, middle);
    }
    texts.Reserve(Float64RectToRect(rect));
    canvas.Text(label, rect.TopLeft(), TextAlignment::Center, viewport.Font, viewport.Color);
  }

  void Draw(const TZRVertebraInfo& vertebra) const {
    const auto &start = vertebra.StartPoint, &end = vertebra.EndPoint;
    if (start && (spine.Look.ShowSpineLabelingXMark || !end)) DrawCross(ToPicture(*start));
    if (end && spine.Look.ShowSpineLabelingXMark) DrawCross(ToPicture(*end));
    if (start && end) DrawLabel(vertebra.VertebraID, ToPicture(*start), ToPicture(*end));
  }
};

void DrawAxialLabel(Canvas& canvas, const Viewport& viewport, const ShownSpine& spine,
                    TAnnotationCalc& texts) {
  const std::string label = GetAxialLabel(spine);
  if (label.empty()) return;
  constexpr int kRows = 30, kFromMiddle = 5;
  const TPoint size = texts.Measure(label);
  const int left = texts.Picture().X / 2 + kFromMiddle - size.X / 2;
  TRect rect;
  for (int row = 0; row < kRows; ++row) {
    const int top = texts.AnnotationRegion().Top + row * size.Y;
    rect = {left, top, left + size.X, top + size.Y};
    if (!texts.DoesTextCollide(rect)) break;
  }
  texts.Reserve(rect);
  canvas.Text(label, TFloat64Rect(rect).TopLeft(), TextAlignment::Center, viewport.Font,
              viewport.Color);
}

}  // namespace

void DrawSpineLabels(Canvas& canvas, const Viewport& viewport, const ShownSpine& spine,
                     TAnnotationCalc& texts) {
  if (!spine.Plane.GetValidImagePlane(spine.Frame)) return;
  const TZRImagePlaneType type = spine.Plane.QueryImagePlaneType(spine.Frame);
  if (type == ptAxial) DrawAxialLabel(canvas, viewport, spine, texts);
  if (type != ptSagittal) return;
  const SagittalPainter painter{canvas, viewport, spine, texts};
  for (const TZRVertebraInfo& vertebra : spine.Labels.Vertebrae()) painter.Draw(vertebra);
}

std::string GetAxialLabel(const ShownSpine& spine) {
  const auto is_between = [&](const auto& a, const auto& b) {
    return a && b && spine.Plane.SegmentCrossesPlane(*a, *b, spine.Frame);
  };
  const std::vector<TZRVertebraInfo>& vertebrae = spine.Labels.Vertebrae();
  for (const TZRVertebraInfo& each : vertebrae) {
    if (is_between(each.StartPoint, each.EndPoint)) return each.VertebraID;
  }
  const TZRVertebraIDCalculator order;
  for (std::size_t i = 1; i < vertebrae.size(); ++i) {
    const TZRVertebraInfo *upper = &vertebrae[i - 1], *lower = &vertebrae[i];
    if (upper->VertebraID.empty() || lower->VertebraID.empty()) continue;
    if (!is_between(upper->EndPoint, lower->StartPoint)) continue;
    if (order.Compare(upper->VertebraID, lower->VertebraID) < 0) std::swap(upper, lower);
    return upper->VertebraID + '\\' + lower->VertebraID;
  }
  return {};
}

}  // namespace station
