#include "imaging/layers/lines.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <string>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/figures.h"

namespace station {
namespace {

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
void Join(TFloat64Point middle, const TFloat64Rect& label, Canvas& canvas) {
  if (PtInRectTolerance(middle, label, 0)) return;
  const TFloat64Point center = MidPoint(label.TopLeft(), label.BottomRight());
  if (const auto edge = RayExitPointOfRect(label, {center, middle})) {
    canvas.Polyline(std::array{middle, *edge}, {.Width = 1, .Dotted = true});
  }
}

}  // namespace

void TZRCTRObject::Draw(Canvas& canvas, const Viewport& viewport) const {
  const std::uint32_t color = color_.value_or(viewport.Color);
  const TFloat64PointArray first = PointsOf(*first_, viewport);
  const TFloat64PointArray second = PointsOf(*second_, viewport);
  canvas.Polyline(first, {.Color = color});
  canvas.Polyline(second, {.Color = color});
  if (first.size() != 2 || second.size() != 2 || !first_->getGraphicShowAnnotation()) return;

  const auto [shorter, longer] = std::minmax({PolylineLength(first), PolylineLength(second)});
  if (!(longer > 0 && std::isfinite(longer))) return;
  const std::string text = std::to_string(std::lrint(100 * shorter / longer)) + '%';
  const TPoint size = canvas.Measure(text, viewport.Font);
  const TFloat64Point middles[] = {MidPoint(first[0], first[1]), MidPoint(second[0], second[1])};
  TFloat64Rect label(0, 0, size.X, size.Y);
  CenterRectAt(label, MidPoint(middles[0], middles[1]));
  for (const TFloat64Point middle : middles) Join(middle, label, canvas);
  canvas.Text(text, label.TopLeft(), TextAlignment::Center, viewport.Font, color);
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
