#include "imaging/layers/graphic_layers.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "dicomlib/pstate/presentation_state.h"
#include "imaging/layers/areas.h"
#include "imaging/layers/lines.h"
#include "imaging/layers/texts.h"

namespace station {
namespace {

using Figure = std::shared_ptr<const quennic::DVPSGraphicObject>;

struct GraphicLayer {
  std::int32_t Order = 0;
  std::optional<std::uint32_t> Color;
  Layers Figures, Texts;
  std::map<std::string, Figure> HalfRatios;  // by the instance UID that both halves have
};

void AddFigure(Figure figure, GraphicLayer& layer) {
  const char* detail = figure->getGraphicDetail();
  if (detail && std::string_view(detail) == "ZR_CARDIOTHORACICRATIO") {
    const char* uid = figure->getGraphicAnnotationInstanceUID();
    auto half = layer.HalfRatios.extract(uid ? uid : "");
    if (half.empty()) {
      layer.HalfRatios.emplace(uid ? uid : "", std::move(figure));
    } else {
      layer.Figures.push_back(
          std::make_unique<TZRCTRObject>(half.mapped(), std::move(figure), layer.Color));
    }
  } else if (auto made = MakeFigure(std::move(figure), layer.Color)) {
    layer.Figures.push_back(std::move(made));
  }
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
  for (const quennic::DVPSGraphicLayer& layer : state->layers) {
    places.try_emplace(layer.getName(), layers.size());
    layers.push_back({.Order = layer.getOrder(), .Color = RecommendedColor(layer)});
  }
  for (const quennic::DVPSGraphicAnnotation& annotation : state->annotations) {
    const auto place = places.find(annotation.layer);
    if (place == places.end() || !annotation.images.isApplicable(sop_instance_uid, number + 1))
      continue;
    GraphicLayer& layer = layers[place->second];
    for (const quennic::DVPSGraphicObject& figure : annotation.figures) {
      AddFigure({state, &figure}, layer);
    }
    for (const quennic::DVPSTextObject& text : annotation.texts) {
      using Text = std::shared_ptr<const quennic::DVPSTextObject>;
      layer.Texts.push_back(std::make_unique<TZRTextDrawObject>(Text(state, &text), layer.Color));
    }
  }
  std::ranges::stable_sort(layers, {}, &GraphicLayer::Order);
  Layers all;
  for (GraphicLayer& layer : layers) {
    for (auto& [uid, half] : layer.HalfRatios) {
      layer.Figures.push_back(std::make_unique<TZRPolylineObject>(std::move(half), layer.Color));
    }
    MoveBehind(all, layer.Figures);
    MoveBehind(all, layer.Texts);
  }
  return all;
}

}  // namespace station
