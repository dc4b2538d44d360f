#pragma once

#include <cstdint>
#include <string>

#include "dicomlib/pstate/item_list.h"
#include "dicomlib/pstate/repeating_groups.h"

namespace quennic {

class DVPSGraphicLayer_PList;
class DVPSOverlay_PList;

// Shows the overlay or curve of a repeating group on a graphic layer.
struct DVPSOverlayCurveActivationLayer {
  std::uint16_t group = 0;
  std::string layer;

  bool isCurve() const { return group < kFirstOverlayGroup; }
};

// What of an image's overlays and curves a new presentation state shows.
enum class OverlayActivation : std::int32_t { Skip = 0, ActivateInImage = 1, CopyFromImage = 2 };
enum class GraphicLayering : std::int32_t { SingleLayer = 0, LayerPerKind = 1, LayerPerGroup = 2 };

// The overlays and curves that a presentation state shows.
class DVPSOverlayCurveActivationLayer_PList : public ItemList<DVPSOverlayCurveActivationLayer> {
 public:
  OFCondition read(DcmItem& dataset);

  // What is no longer shown is removed from the dataset.
  OFCondition write(DcmItem& dataset);

  OFCondition setLayerForGroup(std::uint16_t group, const char* layer);
  void removeGroup(std::uint16_t group);

  // Null when the group is not shown.
  const char* getLayerForGroup(std::uint16_t group) const;

  // The curves, or the overlays, of a layer, from 0; group 0 past the end. A null layer has none.
  std::size_t countActivations(const char* layer, bool curves) const;
  std::uint16_t getActivationGroup(const char* layer, std::size_t index, bool curves) const;

  void replaceLayerName(const char* old_name, const char* new_name);
  void removeActivationsOfLayer(const char* name);

  // Shows what the image has, on new layers. Overlays of the state count as the image's.
  OFCondition createFromImage(DcmItem& image, DVPSGraphicLayer_PList& layers,
                              const DVPSOverlay_PList& overlays,
                              OverlayActivation overlay_activation, bool curves,
                              GraphicLayering layering);
};

}  // namespace quennic
