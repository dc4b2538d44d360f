/*
 * Scales table entries by the frame's bit depth, and lowers them by half the range for signed
 * frames.
 */
#include "imaging/modality_map.h"

#include <cmath>

namespace station {

StretchedTable::StretchedTable(const TLUTSequence& lut, const ImageFrame& frame) : lut_(lut) {
  const int spread = lut.LUTMaxTableEntry - lut.LUTMinTableEntry;
  // A HighBit of 11 gives 4095 / spread; an even table gets 0.
  scale_ = spread ? ((2 << frame.HighBit) - 1.0) / spread : 0;
  offset_ = frame.IsSigned ? 1 << frame.HighBit : 0;
}

double StretchedTable::Stretch(std::uint16_t entry) const {
  return std::nearbyint(entry * scale_) - offset_;
}

}  // namespace station
