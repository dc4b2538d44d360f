#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "imaging/image_frame.h"

namespace station {

// From stored values to modality values (Hounsfield units, say): by the image's table, or by slope
// and intercept.
class ModalityMap {
 public:
  explicit ModalityMap(const ImageFrame& frame)
      : table_(frame.ModalityLUT), slope_(frame.RescaleSlope), intercept_(frame.RescaleIntercept) {}

  double operator()(std::int32_t stored) const {
    return table_.HasData() ? table_.At(stored) : stored * slope_ + intercept_;
  }

  // Without a table, and not the same for all values.
  bool IsStraight() const { return !table_.HasData() && slope_ != 0; }
  // How far values lie apart: whole numbers at most, but doses may all lie between 0 and 1.
  double Step() const { return IsStraight() ? std::min(std::abs(slope_), 1.0) : 1; }
  // The way back: through a table, to the first entry that is as high, or as low where it falls; 0
  // where all values are one.
  double Stored(double modality_value) const {
    if (!table_.HasData()) return slope_ ? (modality_value - intercept_) / slope_ : 0;
    const auto& entries = table_.Entries();
    const bool falls = entries.back() < entries.front();
    const auto found = std::ranges::find_if(entries, [&](std::uint16_t entry) {
      return falls ? entry <= modality_value : entry >= modality_value;
    });
    return std::min<std::int64_t>(found - entries.begin(), table_.LUTEntries() - 1) +
           table_.LUTMinPixel;
  }

 private:
  TLUTSequence table_;
  double slope_;
  double intercept_;
};

}  // namespace station
