#pragma once

#include "dicom/attribute.h"

namespace station {

// Sequences whose first item names another object.
namespace reference {
inline constexpr DcmTagKey kStudy{0x0008, 0x1110};
inline constexpr DcmTagKey kImage{0x0008, 0x1140};        // a localizer, say
inline constexpr DcmTagKey kSourceImage{0x0008, 0x2112};  // that this one was made from
inline constexpr DcmTagKey kSourceDocument{0x0042, 0x0013};
}  // namespace reference

// The object that a data set, or an item in it, refers to in one of these:
//   TZRReferencedSeq(image.DicomInfo(), reference::kSourceImage).SOPInstanceUID()
struct TZRReferencedSeq : TDicomInfo {
  TZRReferencedSeq(const TDicomInfo& place, DcmTagKey sequence)
      : TDicomInfo(place),
        SOPClassUID(this, {0x0008, 0x1150}, {.item = sequence}),
        SOPInstanceUID(this, {0x0008, 0x1155}, {.item = sequence}),
        ReferencedFrameNumber(this, {0x0008, 0x1160}, {.skip_empty = true, .item = sequence}),
        SpatialLocationsPreserved(this, {0x0028, 0x135A}, {.item = sequence}) {}

  Text SOPClassUID;
  Text SOPInstanceUID;
  Texts ReferencedFrameNumber;     // from 1
  Text SpatialLocationsPreserved;  // "YES", "NO", "REORIENTED_ONLY"
};

}  // namespace station
