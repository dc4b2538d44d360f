#pragma once

#include <cstdint>
#include <optional>

#include "dicomlib/pstate/attributes.h"
#include "dicomlib/pstate/item_list.h"
#include "dicomlib/pstate/other_attributes.h"

namespace quennic {

// A layer that annotations, overlays and curves are drawn on. They refer to it by its name.
class DVPSGraphicLayer {
 public:
  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item) const;

  const char* getName() const;
  void setName(const char* name);
  const char* getDescription() const;
  void setDescription(const char* text);  // null for none

  // Layers of lower order are drawn first.
  std::int32_t getOrder() const;
  void setOrder(std::int32_t order);

  // The color for what is drawn on the layer. A layer with only a gray value or only a color
  // tells the other one by it.
  struct Color {
    std::uint16_t red = 0;
    std::uint16_t green = 0;
    std::uint16_t blue = 0;
  };
  std::optional<std::uint16_t> getRecommendedDisplayValueGray() const;
  std::optional<Color> getRecommendedDisplayValueRGB() const;
  void setRecommendedDisplayValueGray(std::uint16_t gray);
  void setRecommendedDisplayValueRGB(Color color);
  void removeRecommendedDisplayValue(bool rgb, bool monochrome);

  bool visible = true;  // not stored

 private:
  Attributes values_;
  OtherAttributes others_;
};

// The layers of a presentation state, each with a name of its own.
class DVPSGraphicLayer_PList : public ItemList<DVPSGraphicLayer> {
 public:
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset);

  // Null past the end.
  const char* getGraphicLayerName(std::size_t index) const;

  // -1 when there is none of this name.
  std::int32_t getGraphicLayerIndex(const char* name) const;

  // Refuses a name that is taken. The caller changes what refers to the layer.
  OFCondition setGraphicLayerName(std::size_t index, const char* name);

  // Refuses a null name and one that is taken. Without an order the layer comes on top.
  OFCondition addGraphicLayer(const char* name, const char* description,
                              std::optional<std::int32_t> order = {});
  OFCondition removeGraphicLayer(std::size_t index);

  // Puts the layers in their order and numbers them anew.
  void sortGraphicLayers(std::int32_t lowest = 1);
  OFCondition toFrontGraphicLayer(std::size_t index);
  OFCondition toBackGraphicLayer(std::size_t index);

  // The two layers swap their orders, not their places in the list.
  OFCondition exchangeGraphicLayers(std::size_t first, std::size_t second);
};

}  // namespace quennic
