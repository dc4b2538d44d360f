#pragma once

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
  // The way back, for a straight one.
  double Stored(double modality_value) const { return (modality_value - intercept_) / slope_; }

 private:
  TLUTSequence table_;
  double slope_;
  double intercept_;
};

}  // namespace station
