// What lies on the graphic layers of a presentation state: annotations, overlays, curves.

#include <string>

#include "dicomlib/pstate/document.h"
#include "dicomlib/pstate/repeating_groups.h"

namespace quennic {

// Looks the layer's own name up again and compares places: of two layers that share a name, only
// the one at which the lookup arrives passes.
bool DcmPresentationState::isFirstOfItsName(std::size_t index) const {
  return layers.getGraphicLayerIndex(layers.getGraphicLayerName(index)) ==
         static_cast<std::int32_t>(index);
}

OFCondition DcmPresentationState::setGraphicLayerName(std::size_t index, const char* name) {
  const char* old = layers.getGraphicLayerName(index);
  if (!old || !name) return EC_IllegalCall;
  // Copied because old comes from the layer itself, whose text the rename replaces before the
  // references are updated.
  const std::string old_name = old;
  // Asked before the rename, while the lookup still runs with the old name.
  const bool holds_all = isFirstOfItsName(index);
  const OFCondition result = layers.setGraphicLayerName(index, name);
  // After a failed rename the references keep the old name. A later layer of the same name is
  // renamed alone, and its namesake keeps them.
  if (result.good() && holds_all) {
    activations.replaceLayerName(old_name.c_str(), name);
    annotations.replaceLayerName(old_name.c_str(), name);
  }
  return result;
}

OFCondition DcmPresentationState::removeGraphicLayer(std::size_t index) {
  const char* name = layers.getGraphicLayerName(index);
  if (!name) return EC_IllegalCall;
  // References go before the layer, since name comes from it. Removing a later namesake leaves
  // them in place.
  if (isFirstOfItsName(index)) {
    activations.removeActivationsOfLayer(name);
    annotations.removeAnnotationsOfLayer(name);
  }
  return layers.removeGraphicLayer(index);
}

OFCondition DcmPresentationState::addOverlay(DcmItem& item, std::uint16_t group_in_item,
                                             std::uint16_t group) {
  if (group != 0) return overlays.addOverlay(item, group_in_item, group);
  for (const std::uint16_t free : repeating_groups(kFirstOverlayGroup))
    if (!overlays.findGroup(free)) return overlays.addOverlay(item, group_in_item, free);
  // Reached only when every group that the loop offers is taken.
  return EC_IllegalCall;
}

OFCondition DcmPresentationState::removeOverlay(std::size_t index) {
  const DVPSOverlay* overlay = overlays.at(index);
  if (!overlay) return EC_IllegalCall;
  // Activations and the bitmap shutter know the overlay by its group, which must be read before
  // the overlay is gone.
  activations.removeGroup(overlay->group);
  if (shutters.overlayGroup() == overlay->group) shutters.removeShutter(Shutter::Bitmap);
  return overlays.removeOverlay(index);
}

OFCondition DcmPresentationState::changeOverlayGroup(std::size_t index, std::uint16_t group) {
  const DVPSOverlay* overlay = overlays.at(index);
  if (!overlay) return EC_IllegalCall;
  const std::uint16_t old_group = overlay->group;
  // Group 0 means no change here, and that counts as success.
  if (group == 0 || group == old_group) return EC_Normal;
  const OFCondition result = overlays.changeOverlayGroup(index, group);
  // The list decides first, so after a refusal the shutter and the activation still match the old
  // group.
  if (result.bad()) return result;
  if (shutters.overlayGroup() == old_group) shutters.moveOverlay(group);
  const char* layer = activations.getLayerForGroup(old_group);
  if (!layer) return EC_Normal;
  // Copied because the text comes from the activation that the next line removes.
  const std::string name = layer;
  activations.removeGroup(old_group);
  return activations.setLayerForGroup(group, name.c_str());
}

OFCondition DcmPresentationState::activateOverlay(std::size_t layer, std::size_t index) {
  const DVPSOverlay* overlay = overlays.at(index);
  if (!overlay || activations.getLayerForGroup(overlay->group) ||
      (shutters.haveShutter(Shutter::Bitmap) && shutters.overlayGroup() == overlay->group))
    return EC_IllegalCall;
  return activations.setLayerForGroup(overlay->group, layers.getGraphicLayerName(layer));
}

OFCondition DcmPresentationState::moveActivation(std::size_t old_layer, std::size_t index,
                                                 std::size_t new_layer, bool curves) {
  const std::uint16_t group =
      activations.getActivationGroup(layers.getGraphicLayerName(old_layer), index, curves);
  const char* name = layers.getGraphicLayerName(new_layer);
  // Both ends are checked before anything changes. Group 0 means that the old layer has no such
  // entry.
  return group && name ? activations.setLayerForGroup(group, name) : EC_IllegalCall;
}

OFCondition DcmPresentationState::removeActivation(std::size_t layer, std::size_t index,
                                                   bool curves) {
  const std::uint16_t group =
      activations.getActivationGroup(layers.getGraphicLayerName(layer), index, curves);
  if (group == 0) return EC_IllegalCall;
  // Only the activation goes; an overlay stays in the list and can be activated again.
  activations.removeGroup(group);
  return EC_Normal;
}

}  // namespace quennic
