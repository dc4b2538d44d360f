#include "imaging/layers/figures.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/angle.h"
#include "imaging/layers/areas.h"
#include "imaging/layers/lines.h"
#include "imaging/layers/points.h"
#include "quennic/objects.h"

namespace station {
namespace {

bool InDisplayUnits(const quennic::DVPSGraphicObject& figure) {
  return figure.getAnnotationUnits() == QUENNIC_UNITS_DISPLAY;
}

void AddPoints(const quennic::DVPSGraphicObject& figure, const Viewport& viewport,
               TFloat64PointArray& points) {
  const bool display_units = InDisplayUnits(figure);
  const std::uint32_t count = figure.getNumberOfPoints();
  points.reserve(points.size() + count);
  float x, y;
  for (std::uint32_t i = 0; i < count && figure.getPoint(i, x, y).good(); ++i) {
    points.push_back(viewport.ToPicture({x, y}, display_units));
  }
}

// Not where a canvas leaves figures out.
bool CanBeSeen(TFloat64Point point) {
  constexpr double kFarthest = 8e6;
  return std::abs(point.X) < kFarthest && std::abs(point.Y) < kFarthest;
}

std::string_view View(const char* text) {
  return text ? text : "";
}

std::string InstanceUIDOf(const quennic::DVPSGraphicObject& figure) {
  return std::string(View(figure.getGraphicAnnotationInstanceUID()));
}

bool BelongsTo(const std::string& uid, const quennic::DVPSTextObject& text) {
  return !uid.empty() && uid == View(text.getReferencedGraphicAnnotationInstanceUID());
}

quennic::DVPSTextObject* FindText(quennic::TPresentationState& state, const std::string& uid) {
  for (quennic::DVPSGraphicAnnotation& annotation : state.annotations) {
    for (quennic::DVPSTextObject& text : annotation.texts) {
      if (BelongsTo(uid, text)) return &text;
    }
  }
  return nullptr;
}

// On the figure's own layer, and for the same images.
quennic::DVPSTextObject* AddText(quennic::TPresentationState& state,
                                 const quennic::DVPSGraphicObject& figure) {
  for (quennic::DVPSGraphicAnnotation& annotation : state.annotations) {
    for (const quennic::DVPSGraphicObject& other : annotation.figures) {
      if (&other == &figure) return &annotation.texts.append();
    }
  }
  return nullptr;
}

using Make = std::unique_ptr<TZRCustomLayer> (*)(GraphicLayerOf, StoredFigure);

template <class Kind>
std::unique_ptr<TZRCustomLayer> MakeKind(GraphicLayerOf layer, StoredFigure figure) {
  return std::make_unique<Kind>(std::move(layer), std::move(figure));
}

Make ChooseKind(const quennic::DVPSGraphicObject& figure) {
  const std::string_view detail = View(figure.getGraphicDetail());
  if (detail == "ZR_COBBANGLE") return MakeKind<TZRCobbAngleObject>;
  if (detail == "ZR_CARDIOTHORACICRATIO") return MakeKind<TZRCTRObject>;
  switch (figure.getGraphicType()) {
    case QUENNIC_FIGURE_POINT:
      return MakeKind<TZRPointObject>;
    case QUENNIC_FIGURE_CIRCLE:
      return MakeKind<TZRCircleObject>;
    case QUENNIC_FIGURE_ELLIPSE:
      return MakeKind<TZREllipseObject>;
    case QUENNIC_FIGURE_COBB_ANGLE:
      return MakeKind<TZRCobbAngleObject>;
    case QUENNIC_FIGURE_POLYLINE:
      if (figure.getNumberOfPoints() == 3 && !figure.isFilled()) return MakeKind<TZRAngleObject>;
      if (figure.getNumberOfPoints() != 2) break;
      return detail == "PLUMBLINE" ? MakeKind<TZRPlumblineObject>
                                   : MakeKind<TZRLineMeasurementObject>;
  }
  return MakeKind<TZRPolylineObject>;
}

}  // namespace

TZRGraphicDrawObject::Figures TZRGraphicDrawObject::Stored() const {
  Figures figures;
  for (const auto& half : figure_) {
    if (auto stored = half.lock()) figures.push_back(std::move(stored));
  }
  return figures;
}

bool TZRGraphicDrawObject::CountsInDisplayUnits() const {
  const Figures figures = Stored();
  return !figures.empty() && InDisplayUnits(*figures[0]);
}

TFloat64PointArray TZRGraphicDrawObject::Points(const Viewport& viewport) const {
  TFloat64PointArray points;
  for (const auto& figure : Stored()) AddPoints(*figure, viewport, points);
  return points;
}

// What counts in fractions of the displayed area can't leave it.
void TZRGraphicDrawObject::SetPoints(const Viewport& viewport, const TFloat64PointArray& points) {
  constexpr double kRounding = 0.01;
  const auto& [left, top, right, bottom] = viewport.Shown;
  const TFloat64Rect area(left - kRounding, top - kRounding, right + kRounding, bottom + kRounding);
  if (CountsInDisplayUnits() && !IsWithin(area, Frame(points))) return;
  auto next = points.begin();
  for (const auto& figure : Stored()) {
    const bool display_units = InDisplayUnits(*figure);
    TFloat64PointArray old;
    AddPoints(*figure, viewport, old);
    std::vector<float> data;
    for (std::size_t i = 0; i < old.size() && next != points.end(); ++i) {
      const TFloat64Point point = viewport.ToStored(*next++, display_units);
      data.push_back(static_cast<float>(point.X));
      data.push_back(static_cast<float>(point.Y));
    }
    figure->setData(data.size() / 2, data.data(), figure->getAnnotationUnits());
  }
}

void TZRGraphicDrawObject::Draw(Canvas& canvas, const Viewport& viewport) const {
  const Figures figures = Stored();
  if (figures.empty() || !IsShown(viewport)) return;
  const TFloat64PointArray points = Points(viewport);
  const std::uint32_t color = ColorIn(viewport);
  const bool is_filled = figures[0]->isFilled();
  DrawShape(canvas, viewport, points,
            {.Color = color, .Width = viewport.LineWidth(), .Filled = is_filled});
  if (viewport.Measured && !is_filled && Measures() && figures[0]->getGraphicShowAnnotation() &&
      std::ranges::all_of(points, CanBeSeen)) {
    if (const auto label = MakeLabel(canvas, viewport, points, LabelFor::Picture)) {
      DrawLabel(canvas, viewport, points, *label, color);
      if (viewport.Labels) viewport.Labels->push_back(label->Place);
    }
  }
}

void TZRGraphicDrawObject::DrawLabel(Canvas& canvas, const Viewport& viewport,
                                     const TFloat64PointArray&, const Label& label,
                                     std::uint32_t color) const {
  canvas.Text(label.Text, label.Place.TopLeft(), TextAlignment::Center, viewport.Font, color);
}

void TZRGraphicDrawObject::Complete(const Viewport& viewport) {
  const Figures figures = Stored();
  if (figures.empty() || !viewport.Measured || !Measures()) return;
  std::optional<Label> label;
  if (figures[0]->getGraphicShowAnnotation()) {
    Bitmap pixel(1, 1, Bitmap::Format::Color);
    Canvas canvas(pixel);  // only measures the text
    label = MakeLabel(canvas, viewport, Points(viewport), LabelFor::OtherViewers);
  }
  if (label) {
    if (viewport.Labels) viewport.Labels->push_back(label->Place);
    return StoreText(*label, viewport, figures);
  }
  const std::string uid = InstanceUIDOf(*figures[0]);
  if (const auto state = State(); state && !uid.empty()) {
    for (quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
      annotation.texts.remove_if([&](const auto& text) { return BelongsTo(uid, text); });
    }
  }
}

void TZRGraphicDrawObject::StoreText(const Label& label, const Viewport& viewport,
                                     const Figures& figures) {
  const auto state = State();
  if (!state) return;
  std::string uid = InstanceUIDOf(*figures[0]);
  if (uid.empty()) {
    char made[65] = {};
    uid = DCMGenerateSOPUID(made);
  }
  quennic::DVPSTextObject* text = FindText(*state, uid);
  if (!text) {
    text = AddText(*state, *figures[0]);
    if (!text) return;
    for (const auto& figure : figures) {
      figure->setGraphicAnnotationInstanceUID(uid.c_str());
      figure->setGraphicAnnotationIdentifier("Tolvane Graphic Annotation Identifier");
    }
    text->setReferencedGraphicAnnotationInstanceUID(uid.c_str());
    text->setTextAnnotationIdentifier("Tolvane Text Annotation Identifier");
  }
  text->setText(label.Text.c_str());
  text->setShowText(false);  // the figure shows it
  const auto corner = [&](TFloat64Point place) {
    const TFloat64Point stored = viewport.ToStored(place, /*display_units=*/false);
    return quennic::DVPSTextObject::Point{static_cast<float>(stored.X),
                                          static_cast<float>(stored.Y)};
  };
  text->setBoundingBox(corner(label.Place.TopLeft()), corner(label.Place.BottomRight()),
                       QUENNIC_UNITS_PIXEL, QUENNIC_TEXT_LEFT);
}

std::vector<MenuItem> TZRGraphicDrawObject::MenuItems(const Viewport& viewport) const {
  const Figures figures = Stored();
  if (figures.empty()) return {};
  std::vector<MenuItem> items;
  const bool is_filled = figures[0]->isFilled();
  const bool has_inside = HasInside(Points(viewport));
  if (Measures() && !is_filled) {
    items.push_back(
        {MenuCommand::ShowAnnotation, "Show Annotations", figures[0]->getGraphicShowAnnotation()});
  }
  if (has_inside) {
    items.push_back({MenuCommand::ShowHistogram, "ROI Histogram"});
    items.push_back({MenuCommand::Fill, "Filled", is_filled});
  }
  items.push_back({MenuCommand::Delete, "Delete"});
  return items;
}

void TZRGraphicDrawObject::Choose(const Viewport& viewport, MenuCommand command,
                                  std::string_view text) {
  const Figures figures = Stored();
  if (figures.empty()) return;
  if (command == MenuCommand::Fill) {
    figures[0]->setFilled(!figures[0]->isFilled());
  } else if (command == MenuCommand::ShowAnnotation) {
    const bool is_shown = figures[0]->getGraphicShowAnnotation();
    for (const auto& figure : figures) figure->setGraphicShowAnnotation(!is_shown);
    Complete(viewport);
  } else {
    TZRDrawObject::Choose(viewport, command, text);
  }
}

void TZRGraphicDrawObject::Delete() {
  const auto state = State();
  const Figures figures = Stored();
  const std::string uid = figures.empty() ? "" : InstanceUIDOf(*figures[0]);
  if (state && !uid.empty()) {
    for (quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
      const auto has = [this](const auto& figure) { return Has(figure); };
      if (std::ranges::none_of(annotation.figures, has)) continue;
      annotation.figures.remove_if(
          [&](const auto& figure) { return !Has(figure) && InstanceUIDOf(figure) == uid; });
    }
  }
  TZRDrawObject::Delete();
}

bool TZRGraphicDrawObject::Has(const quennic::DVPSGraphicObject& figure) const {
  return std::ranges::any_of(Stored(), [&](const auto& half) { return half.get() == &figure; });
}

bool TZRGraphicDrawObject::Has(const quennic::DVPSTextObject& text) const {
  const Figures figures = Stored();
  return !figures.empty() && BelongsTo(InstanceUIDOf(*figures[0]), text);
}

std::unique_ptr<TZRCustomLayer> MakeFigure(GraphicLayerOf layer, StoredFigure figure) {
  return ChooseKind(*figure[0].lock())(std::move(layer), std::move(figure));
}

}  // namespace station
