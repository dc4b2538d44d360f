#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dicom/attribute.h"
#include "platform/exported.h"

namespace station {

// A point of a color map: the color that a gray is shown in.
struct TZRColorMapEntry {
  std::uint16_t GrayValue = 0;
  std::uint16_t Red = 0;
  std::uint16_t Green = 0;
  std::uint16_t Blue = 0;

  bool operator==(const TZRColorMapEntry&) const = default;
};

// What only our own stations know of a presentation state, kept in private attributes.
struct VEXDRA_EXPORTED TZRPSDisplayAttributes : TDicomInfo {
  using TDicomInfo::TDicomInfo;
  explicit TZRPSDisplayAttributes(const TDicomInfo& dataset) : TDicomInfo(dataset) {}

  static constexpr char kImageProcessing[] = "Tolvane Image Processing Identifier";
  Number SharpnessDegree{this, {0x310D, 0x1010}, {.creator = kImageProcessing}};
  Number UnsharpMaskDegree{this, {0x310D, 0x1020}, {.creator = kImageProcessing}};
  // "SIGMOID" or "LINEAR"; empty: as the image has it.
  Text VOILUTFunction{this, {0x310D, 0x1070}, {.creator = kImageProcessing}};
  // The window in which the values of a VOI LUT are seen. A width of 0 is none.
  Number VOILUTWindowCenter{this, {0x310D, 0x1080}, {.creator = kImageProcessing}};
  Number VOILUTWindowWidth{this, {0x310D, 0x1090}, {.creator = kImageProcessing}};

  // The image that scout lines are drawn on.
  static constexpr char kObjectReference[] = "Tolvane Custom Object Reference Identifier";
  Text ScoutReferenceUID{this, {0x3115, 0x1010}, {.creator = kObjectReference}};
  Integer ScoutReferenceFrameNumber{this, {0x3115, 0x1020}, {.creator = kObjectReference}};

  // "SUVlbm" or "SUVbsa"; all else means by body weight.
  Text SUVType{this, {0x3125, 0x1010}};

  // Colors in place of grays; without a name there are none.
  static constexpr char kColorMapping[] = "TolVane Color Mapping Identifier";
  Text ColorMappingName{this, {0x3117, 0x1010}, {.creator = kColorMapping}};
  std::vector<TZRColorMapEntry> ColorMappingPalette() const;
  void SetColorMapping(const std::string& name, const std::vector<TZRColorMapEntry>& palette);
  void ClearColorMapping();
};

}  // namespace station
