#include "dicomlib/pstate/overlays.h"

#include <algorithm>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dicomlib/item_access.h"

namespace quennic {
namespace {

constexpr Attribute kRows{0x6000, 0x0010, "overlayRows"};
constexpr Attribute kColumns{0x6000, 0x0011, "overlayColumns"};
constexpr Attribute kType{0x6000, 0x0040, "overlayType"};
constexpr Attribute kOrigin{0x6000, 0x0050, "overlayOrigin", 2};
constexpr Attribute kData{0x6000, 0x3000, "overlayData"};
constexpr Attribute kDescription{0x6000, 0x0022};
constexpr Attribute kLabel{0x6000, 0x1500};

constexpr Attribute kPlane[] = {kRows,
                                kColumns,
                                kType,
                                kOrigin,
                                {0x6000, 0x0100, "overlayBitsAllocated"},
                                {0x6000, 0x0102, "overlayBitPosition"}};
constexpr Attribute kContent[] = {kData,
                                  kDescription,
                                  kLabel,
                                  {0x6000, 0x0015},   // number of frames
                                  {0x6000, 0x0045},   // subtype
                                  {0x6000, 0x0051},   // first frame of the image
                                  {0x6000, 0x1301},   // of a region: pixels,
                                  {0x6000, 0x1302},   // mean
                                  {0x6000, 0x1303}};  // and standard deviation

bool is_overlay_group(std::uint16_t group) {
  return is_repeating_group(group, kFirstOverlayGroup);
}

}  // namespace

OFCondition DVPSOverlay::read(DcmItem& item, std::uint16_t group_in_item) {
  group = group_in_item;
  const std::uint16_t shift = group - kFirstOverlayGroup;
  const OFCondition plane = values_.take_from(item, kPlane, "an overlay", shift);
  const OFCondition content = values_.take_from(item, kContent, "an overlay", shift);
  return plane.good() ? content : plane;
}

OFCondition DVPSOverlay::write(DcmItem& item) const {
  const std::uint16_t shift = group - kFirstOverlayGroup;
  values_.copy_to(item, kPlane, Attributes::WithoutValue::Written, shift);
  values_.copy_to(item, kContent, Attributes::WithoutValue::LeftOut, shift);
  return EC_Normal;
}

const char* DVPSOverlay::getLabel() const {
  return values_.text(kLabel);
}

const char* DVPSOverlay::getDescription() const {
  return values_.text(kDescription);
}

bool DVPSOverlay::isROI() const {
  return values_.is(kType, "R");
}

bool DVPSOverlay::isSuitableAsBitmapShutter(std::uint32_t width, std::uint32_t height) const {
  const auto rows = values_.words(kRows);
  const auto columns = values_.words(kColumns);
  return !isROI() && values_.is(kOrigin, "1") && values_.is(kOrigin, "1", 1) && rows.size() == 1 &&
         columns.size() == 1 && rows[0] == height && columns[0] == width;
}

OFCondition DVPSOverlay_PList::read(DcmItem& dataset) {
  OFCondition result = EC_Normal;
  for (std::uint16_t group : repeating_groups(kFirstOverlayGroup)) {
    if (!FindElement(&dataset, {group, kData.element})) continue;
    const OFCondition read = append().read(dataset, group);
    if (result.good()) result = read;
  }
  return result;
}

OFCondition DVPSOverlay_PList::write(DcmItem& dataset) {
  for (std::uint16_t group : repeating_groups(kFirstOverlayGroup)) {
    drop(dataset, kPlane, group - kFirstOverlayGroup);
    drop(dataset, kContent, group - kFirstOverlayGroup);
  }
  for (DVPSOverlay& overlay : *this)
    if (const OFCondition result = overlay.write(dataset); result.bad()) return result;
  return EC_Normal;
}

const DVPSOverlay* DVPSOverlay_PList::findGroup(std::uint16_t group) const {
  const auto found = std::find_if(begin(), end(), [&](const auto& o) { return o.group == group; });
  return found == end() ? nullptr : &*found;
}

OFCondition DVPSOverlay_PList::addOverlay(DcmItem& item, std::uint16_t group_in_item,
                                          std::uint16_t group) {
  if (!is_overlay_group(group_in_item) || !is_overlay_group(group) || findGroup(group))
    return EC_IllegalCall;
  if (!FindElement(&item, {group_in_item, kData.element})) return EC_TagNotFound;
  auto overlay = std::make_unique<DVPSOverlay>();
  const OFCondition result = overlay->read(item, group_in_item);
  if (result.bad()) return result;
  overlay->group = group;
  append(std::move(overlay));
  return EC_Normal;
}

OFCondition DVPSOverlay_PList::removeOverlay(std::size_t index) {
  return take(index) ? EC_Normal : EC_IllegalCall;
}

OFCondition DVPSOverlay_PList::changeOverlayGroup(std::size_t index, std::uint16_t group) {
  DVPSOverlay* overlay = at(index);
  if (!overlay || !is_overlay_group(group)) return EC_IllegalCall;
  const DVPSOverlay* other = findGroup(group);
  if (other && other != overlay) return EC_IllegalCall;
  overlay->group = group;
  return EC_Normal;
}

}  // namespace quennic
