#pragma once

#include <cstdint>

#include "dicomlib/pstate/attributes.h"
#include "dicomlib/pstate/item_list.h"
#include "dicomlib/pstate/repeating_groups.h"

namespace quennic {

// An overlay that the presentation state itself holds.
class DVPSOverlay {
 public:
  // Where the overlay is written; reading sets it to the group that the item has it in.
  std::uint16_t group = kFirstOverlayGroup;

  OFCondition read(DcmItem& item, std::uint16_t group_in_item);
  OFCondition write(DcmItem& item) const;

  const char* getLabel() const;
  const char* getDescription() const;

  // Marks a region of interest rather than drawing something.
  bool isROI() const;

  // Does it cover an image of this size exactly?
  bool isSuitableAsBitmapShutter(std::uint32_t width, std::uint32_t height) const;

 private:
  Attributes values_;
};

// The overlays of a presentation state, each in a group of its own.
class DVPSOverlay_PList : public ItemList<DVPSOverlay> {
 public:
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset);

  // Null for none.
  const DVPSOverlay* findGroup(std::uint16_t group) const;

  // Copies the overlay of a group of the item into another group of the state.
  OFCondition addOverlay(DcmItem& item, std::uint16_t group_in_item, std::uint16_t group);
  OFCondition removeOverlay(std::size_t index);
  OFCondition changeOverlayGroup(std::size_t index, std::uint16_t group);
};

}  // namespace quennic
