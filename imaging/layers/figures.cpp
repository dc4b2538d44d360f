#include "imaging/layers/figures.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "dicomlib/pstate/graphic_objects.h"
#include "imaging/layers/angle.h"
#include "imaging/layers/areas.h"
#include "imaging/layers/points.h"

namespace station {
namespace {

// Not where a canvas leaves figures out.
bool CanBeSeen(TFloat64Point point) {
  constexpr double kFarthest = 8e6;
  return std::abs(point.X) < kFarthest && std::abs(point.Y) < kFarthest;
}

}  // namespace

TFloat64PointArray PointsOf(const quennic::DVPSGraphicObject& figure, const Viewport& viewport) {
  const bool display_units = figure.getAnnotationUnits() == QUENNIC_UNITS_DISPLAY;
  const std::uint32_t count = figure.getNumberOfPoints();
  TFloat64PointArray points;
  points.reserve(count);
  float x, y;
  while (points.size() < count && figure.getPoint(points.size(), x, y).good()) {
    points.push_back(viewport.ToPicture({x, y}, display_units));
  }
  return points;
}

void TZRGraphicDrawObject::Draw(Canvas& canvas, const Viewport& viewport) const {
  const TFloat64PointArray points = PointsOf(*figure_, viewport);
  const std::uint32_t color = color_.value_or(viewport.Color);
  DrawShape(canvas, viewport, points, {.Color = color, .Filled = figure_->isFilled()});
  if (viewport.Measured && !figure_->isFilled() && figure_->getGraphicShowAnnotation() &&
      std::ranges::all_of(points, CanBeSeen)) {
    DrawAnnotation(canvas, viewport, points, color);
  }
}

std::unique_ptr<TZRCustomLayer> MakeFigure(std::shared_ptr<const quennic::DVPSGraphicObject> figure,
                                           std::optional<std::uint32_t> color) {
  const char* stored_detail = figure->getGraphicDetail();
  const std::string_view detail = stored_detail ? stored_detail : "";
  switch (figure->getGraphicType()) {
    case QUENNIC_FIGURE_POINT:
      return std::make_unique<TZRPointObject>(std::move(figure), color);
    case QUENNIC_FIGURE_CIRCLE:
      return std::make_unique<TZRCircleObject>(std::move(figure), color);
    case QUENNIC_FIGURE_ELLIPSE:
      return std::make_unique<TZREllipseObject>(std::move(figure), color);
    case QUENNIC_FIGURE_COBB_ANGLE:
      return nullptr;
    case QUENNIC_FIGURE_POLYLINE:
      if (figure->getNumberOfPoints() == 3 && !figure->isFilled())
        return std::make_unique<TZRAngleObject>(std::move(figure), color);
      if (figure->getNumberOfPoints() != 2) break;
      if (detail == "PLUMBLINE")
        return std::make_unique<TZRPlumblineObject>(std::move(figure), color);
      if (figure->getAnnotationUnits() == QUENNIC_UNITS_DISPLAY) break;
      return nullptr;
  }
  return std::make_unique<TZRPolylineObject>(std::move(figure), color);
}

}  // namespace station
