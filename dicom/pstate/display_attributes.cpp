#include "dicom/pstate/display_attributes.h"

#include <algorithm>

namespace station {
namespace {

constexpr DcmTagKey kCreator{0x3117, 0x0010};
constexpr DcmTagKey kName{0x3117, 0x1010};
constexpr DcmTagKey kPaletteSize{0x3117, 0x1020};
constexpr DcmTagKey kPalette{0x3117, 0x1030};  // gray, red, green and blue of each point

}  // namespace

std::vector<TZRColorMapEntry> TZRPSDisplayAttributes::ColorMappingPalette() const {
  if (ColorMappingName().empty()) return {};
  std::vector<std::uint16_t> values;
  for (const std::string& value : GetTagStrArray(kPalette)) {
    values.push_back(static_cast<std::uint16_t>(IntegerValue(value)));
  }
  std::vector<TZRColorMapEntry> points(
      std::min<std::size_t>(values.size() / 4, GetTagUint16(kPaletteSize)));
  for (std::size_t i = 0; i < points.size(); ++i) {
    const std::uint16_t* point = &values[4 * i];
    points[i] = {point[0], point[1], point[2], point[3]};
  }
  if (points.size() < 2) points.clear();  // no colors to blend
  return points;
}

void TZRPSDisplayAttributes::SetColorMapping(const std::string& name,
                                             const std::vector<TZRColorMapEntry>& palette) {
  std::vector<std::uint16_t> values;
  for (const TZRColorMapEntry& point : palette) {
    values.insert(values.end(), {point.GrayValue, point.Red, point.Green, point.Blue});
  }
  File()->BeginChange();
  {
    const SilentChanges one_by_one(*File());
    ColorMappingName = name;
    SetTagUint16(kPaletteSize, static_cast<std::uint16_t>(palette.size()));
  }
  DCMSetDICOMTagUint16Array(Dataset(), kPalette.Group, kPalette.Element, values.data(),
                            static_cast<std::uint32_t>(values.size()));
  File()->SetModified();
}

void TZRPSDisplayAttributes::ClearColorMapping() {
  if (!TagExists(kName)) return;
  File()->BeginChange();
  {
    const SilentChanges one_by_one(*File());
    for (const DcmTagKey tag : {kPalette, kPaletteSize, kName, kCreator}) RemoveTag(tag);
  }
  File()->SetModified();
}

}  // namespace station
