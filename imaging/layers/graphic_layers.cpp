#include "imaging/layers/graphic_layers.h"

#include <algorithm>
#include <iterator>
#include <limits>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/figures.h"
#include "imaging/layers/texts.h"

namespace station {
namespace {

struct GraphicLayer {
  std::int32_t Order = 0;
  bool IsVisible = true;
  GraphicLayerOf Origin;
  Layers Figures, Texts;
  std::map<std::string, StoredFigure> Halves;  // by detail and instance UID, which both have
};

bool IsHalf(std::string_view detail) {
  return detail == "ZR_COBBANGLE" || detail == "ZR_CARDIOTHORACICRATIO";
}

void Add(std::unique_ptr<TZRCustomLayer> layer, bool is_new, Layers& layers) {
  if (is_new) layer->SetSelected(true);
  layers.push_back(std::move(layer));
}

void AddFigure(const std::shared_ptr<quennic::DVPSGraphicObject>& figure, GraphicLayer& layer) {
  if (!figure->visible) return;
  const bool is_new = std::exchange(figure->new_drawing, false);
  const char* detail = figure->getGraphicDetail();
  if (!detail || !IsHalf(detail)) {
    return Add(MakeFigure(layer.Origin, {figure}), is_new, layer.Figures);
  }
  const char* uid = figure->getGraphicAnnotationInstanceUID();
  const std::string key = std::string(detail) + ' ' + (uid ? uid : "");
  StoredFigure& halves = layer.Halves[key];
  halves.push_back(figure);
  if (halves.size() < 2) return;
  Add(MakeFigure(layer.Origin, std::move(halves)), is_new, layer.Figures);
  layer.Halves.erase(key);
}

std::optional<std::uint32_t> RecommendedColor(const quennic::DVPSGraphicLayer& layer) {
  const auto color = layer.getRecommendedDisplayValueRGB();
  if (!color) return {};
  return (color->red >> 8) << 16 | (color->green >> 8) << 8 | color->blue >> 8;
}

void MoveBehind(Layers& all, Layers& more) {
  std::ranges::move(more, std::back_inserter(all));
}

}  // namespace

Layers ReadGraphicLayers(const std::shared_ptr<quennic::TPresentationState>& state,
                         std::string_view sop_instance_uid, int number) {
  std::vector<GraphicLayer> layers;
  std::map<std::string, std::size_t, std::less<>> places;
  const auto add_layer = [&](std::string_view name, std::int32_t order) {
    const int index = static_cast<int>(layers.size());
    layers.push_back({.Order = order, .Origin = {state, index}});
    return places.try_emplace(std::string(name), index).first;
  };
  for (const quennic::DVPSGraphicLayer& layer : state->layers) {
    const char* name = layer.getName();
    add_layer(name ? name : "", layer.getOrder());
    layers.back().Origin.Color = RecommendedColor(layer);
    layers.back().IsVisible = layer.visible;
  }
  for (const quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
    if (!annotation.images.isApplicable(sop_instance_uid, number + 1)) continue;
    auto place = places.find(annotation.layer);
    if (place == places.end()) {  // some makers don't declare their layers: they lie above
      constexpr std::int32_t kAbove = std::numeric_limits<std::int32_t>::max();
      place = add_layer(annotation.layer, kAbove);
    }
    GraphicLayer& layer = layers[place->second];
    if (!layer.IsVisible) continue;
    for (const auto& figure : annotation.figures.shared()) AddFigure(figure, layer);
    for (const auto& text : annotation.texts.shared()) {
      if (!text->visible) continue;
      const bool is_new = std::exchange(text->new_drawing, false);
      Add(std::make_unique<TZRTextDrawObject>(layer.Origin, text), is_new, layer.Texts);
    }
  }
  std::ranges::stable_sort(layers, {}, &GraphicLayer::Order);
  Layers all;
  for (GraphicLayer& layer : layers) {
    for (auto& [key, half] : layer.Halves) {
      layer.Figures.push_back(MakeFigure(layer.Origin, std::move(half)));
    }
    MoveBehind(all, layer.Figures);
    MoveBehind(all, layer.Texts);
  }
  return all;
}

void ShowHiddenMarks(quennic::TPresentationState& state) {
  for (quennic::DVPSGraphicAnnotation& annotation : state.annotations) {
    for (quennic::DVPSGraphicObject& figure : annotation.figures) figure.visible = true;
    for (quennic::DVPSTextObject& text : annotation.texts) text.visible = true;
  }
}

TZRCustomLayer* FindLayerAt(const Layers& layers, const Viewport& viewport, TFloat64Point at) {
  struct Candidate {
    TZRCustomLayer* Layer;
    TZRHitInfo Hit;
    int GraphicLayer;
  };
  std::vector<Candidate> candidates;
  std::set<int> with_text;
  for (const auto& layer : layers) {
    const TZRHitInfo hit = layer->HitTest(viewport, at);
    if (hit.HitKind == hkHitNone) continue;
    const auto* object = dynamic_cast<const TZRDrawObject*>(layer.get());
    const int number = object ? object->GraphicLayerNumber() : -1;
    candidates.push_back({layer.get(), hit, number});
    if (dynamic_cast<const TZRTextDrawObject*>(object)) with_text.insert(number);
  }
  std::erase_if(candidates, [&](const Candidate& candidate) {
    return with_text.contains(candidate.GraphicLayer) &&
           !dynamic_cast<const TZRTextDrawObject*>(candidate.Layer);
  });
  const auto better = std::ranges::min_element(candidates, {}, [](const Candidate& candidate) {
    return std::pair(-candidate.Hit.HitKind, candidate.Hit.DistToObject);
  });
  return better == candidates.end() ? nullptr : better->Layer;
}

}  // namespace station
