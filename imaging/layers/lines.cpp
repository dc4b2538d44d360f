#include "imaging/layers/lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <string>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/measurements.h"

namespace station {
namespace {

constexpr double kGap = 3;  // between a label and a line

std::string_view View(const char* text) {
  return text ? text : "";
}

// Nothing where points are missing, or count in fractions of the displayed area.
std::optional<TFloat64Line> LineAt(const quennic::DVPSGraphicObject& figure, std::uint32_t first) {
  float x1, y1, x2, y2;
  if (figure.getAnnotationUnits() == QUENNIC_UNITS_DISPLAY ||
      figure.getPoint(first, x1, y1).bad() || figure.getPoint(first + 1, x2, y2).bad())
    return {};
  return TFloat64Line({x1, y1}, {x2, y2});
}

// From the middle of a measured line to the edge of the label between both.
void Join(TFloat64Point middle, const TFloat64Rect& label, std::uint32_t white, Canvas& canvas) {
  if (PtInRectTolerance(middle, label, 0)) return;
  const TFloat64Point center = MidPoint(label.TopLeft(), label.BottomRight());
  if (const auto edge = RayExitPointOfRect(label, {center, middle})) {
    canvas.Polyline(std::array{middle, *edge}, {.Color = white, .Width = 1, .Dotted = true});
  }
}

// At the first end of the line, on the side away from the second one, or at the second end, or up
// to two rows above or below: where the label covers the fewest others. If there is no room, it
// stands where the line leaves the picture.
TFloat64Rect PlaceAtEnd(TPoint size, TFloat64Line line, const Viewport& viewport) {
  const TFloat64Rect& room = viewport.Region;
  const TFloat64Point away{(size.X / 2.0 + kGap) * (line.Pt1.X > line.Pt2.X ? 1 : -1),
                           (size.Y / 2.0 + kGap) * (line.Pt1.Y > line.Pt2.Y ? 1 : -1)};
  const auto at = [&](TFloat64Point center) {
    TFloat64Rect label(0, 0, size.X, size.Y);
    CenterRectAt(label, center);
    return label;
  };
  const double row = std::copysign(size.Y, away.Y);
  const auto place =
      ChoosePlace({{at(line.Pt1 + away), row}, {at(line.Pt2 - away), -row}}, viewport);
  if (place) return *place;
  TFloat64Rect label = at(line.Pt2 - away);
  if (!LineIntersectsRect(room, line)) return label;
  const TFloat64Point end =
      PtInRectTolerance(line.Pt1, room, 0)
          ? line.Pt1
          : LineRectIntersection(room, {line.Pt2, line.Pt1}).value_or(line.Pt1);
  CenterRectAt(label, end + away);
  OffsetRectByPoint(label, WayInto(room, label));
  return label;
}

TFloat64Line InImage(const Viewport& viewport, TFloat64Point from, TFloat64Point to) {
  return {viewport.ToMeasured(from), viewport.ToMeasured(to)};
}

}  // namespace

std::vector<TFloat64PointArray> TZRLinesObject::Lines(const TFloat64PointArray& points) const {
  std::vector<TFloat64PointArray> lines;
  for (std::size_t i = 1; i < points.size(); i += 2) lines.push_back({points[i - 1], points[i]});
  return lines;
}

std::vector<TFloat64Line> TZRLinesObject::Segments(const Viewport& viewport) const {
  std::vector<TFloat64Line> segments;
  for (const TFloat64PointArray& line : Lines(Points(viewport))) {
    for (std::size_t i = 1; i < line.size(); ++i) segments.emplace_back(line[i - 1], line[i]);
  }
  return segments;
}

void TZRLinesObject::DrawShape(Canvas& canvas, const Viewport&, const TFloat64PointArray& points,
                               const Stroke& stroke) const {
  for (const TFloat64PointArray& line : Lines(points)) {
    canvas.Polyline(line, {.Color = stroke.Color, .Width = stroke.Width});
  }
}

TZRHitInfo TZRLinesObject::HitShape(const Viewport& viewport, const TFloat64PointArray& points,
                                    TFloat64Point at) const {
  for (const TFloat64PointArray& line : Lines(points)) {
    for (std::size_t i = 1; i < line.size(); ++i) {
      if (PtNearSegment(at, line[i - 1], line[i], viewport.Reach())) return kOnOutline;
    }
  }
  return {};
}

TZRCustomLayer::SelectionMarks TZRLinesObject::Marks(const TFloat64PointArray& points) const {
  SelectionMarks marks{Lines(points), {}};
  for (std::size_t i = 0; i < points.size(); ++i) {
    marks.Handles.push_back({points[i], {.Points = 1u << std::min<std::size_t>(i, 31)}});
  }
  return marks;
}

bool TZRLineMeasurementObject::IsShown(const Viewport& viewport) const {
  return viewport.DrawsLines || CountsInDisplayUnits();
}

std::optional<TZRGraphicDrawObject::Label> TZRLineMeasurementObject::MakeLabel(
    Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
    LabelFor reader) const {
  if (points.size() < 2) return {};
  const TFloat64Line line = InImage(viewport, points[0], points[1]);
  const Measurement length = CalcLength(*viewport.Measured, std::array{line.Pt1, line.Pt2});
  if (length.Value == 0 && reader == LabelFor::Picture) return {};
  const std::string text = LengthLabel(length);
  const TPoint size = canvas.Measure(text, viewport.Font);
  return Label{text, PlaceAtEnd(size, {points[1], points[0]}, viewport)};
}

bool TZRCobbAngleObject::IsShown(const Viewport& viewport) const {
  return viewport.DrawsLines || CountsInDisplayUnits();
}

std::string TZRCobbAngleObject::Compare(const MeasuredImage& image, const TFloat64Line& first,
                                        const TFloat64Line& second) const {
  return AngleLabel(CalcCobbAngle(image, first, second));
}

std::string TZRCTRObject::Compare(const MeasuredImage& image, const TFloat64Line& first,
                                  const TFloat64Line& second) const {
  return std::to_string(std::lrint(100 * CalcRatio(image, first, second))) + '%';
}

std::optional<TZRGraphicDrawObject::Label> TZRCobbAngleObject::MakeLabel(
    Canvas& canvas, const Viewport& viewport, const TFloat64PointArray& points,
    LabelFor reader) const {
  if (points.size() < 4 || points[2] == points[3]) return {};
  std::string text = Compare(*viewport.Measured, InImage(viewport, points[0], points[1]),
                             InImage(viewport, points[2], points[3]));
  const TPoint size = canvas.Measure(text, viewport.Font);
  TFloat64Rect place(0, 0, size.X, size.Y);
  CenterRectAt(place, MidPoint(MidPoint(points[0], points[1]), MidPoint(points[2], points[3])));
  if (reader == LabelFor::OtherViewers) text += "\r\n";
  const double row = size.Y;
  TFloat64Rect right = place, left = place;  // of a line through the middle
  const TFloat64Point aside(size.X / 2.0 + kGap, 0);
  OffsetRectByPoint(right, aside);
  OffsetRectByPoint(left, aside * -1);
  return Label{text,
               ChoosePlace({{place, row}, {right, row}, {left, row}}, viewport).value_or(place)};
}

void TZRCobbAngleObject::DrawLabel(Canvas& canvas, const Viewport& viewport,
                                   const TFloat64PointArray& points, const Label& label,
                                   std::uint32_t color) const {
  const std::uint32_t white = viewport.ColorOfGray(0xFFFF);
  Join(MidPoint(points[0], points[1]), label.Place, white, canvas);
  Join(MidPoint(points[2], points[3]), label.Place, white, canvas);
  TZRGraphicDrawObject::DrawLabel(canvas, viewport, points, label, color);
}

MeasuredLines ReadMeasuredLines(quennic::TPresentationState& state,
                                std::string_view sop_instance_uid, int number) {
  MeasuredLines measured;
  // Half of a Cobb angle waits for the other one, which has the same instance UID and layer.
  std::map<std::pair<std::string_view, std::string_view>, TFloat64Line> halves;
  for (const quennic::DVPSGraphicAnnotation& annotation : state.annotations) {
    if (!annotation.images.isApplicable(sop_instance_uid, number + 1)) continue;
    for (const quennic::DVPSGraphicObject& figure : annotation.figures) {
      const std::int32_t type = figure.getGraphicType();
      const std::optional<TFloat64Line> line = LineAt(figure, 0);
      if (!line) continue;
      if (type == QUENNIC_FIGURE_COBB_ANGLE) {
        if (const auto other = LineAt(figure, 2)) measured.CobbAngles.emplace_back(*line, *other);
        continue;
      }
      if (type != QUENNIC_FIGURE_POLYLINE || figure.getNumberOfPoints() != 2) continue;

      const std::string_view detail = View(figure.getGraphicDetail());
      if (detail == "ZR_COBBANGLE") {
        const std::pair key(std::string_view(annotation.layer),
                            View(figure.getGraphicAnnotationInstanceUID()));
        const auto [half, is_first] = halves.try_emplace(key, *line);
        if (is_first) continue;
        measured.CobbAngles.emplace_back(half->second, *line);
        halves.erase(half);
      } else if (detail != "PLUMBLINE" && detail != "ZR_CARDIOTHORACICRATIO") {
        measured.Distances.push_back(*line);
      }
    }
  }
  return measured;
}

}  // namespace station
