#pragma once

#include <cstdint>

#include "imaging/image_frame.h"

namespace station {

// A table of a data set whose entries are stretched over the range of the image's stored values,
// since tables of 8 and of 16 bits serve the same images.
class StretchedTable {
 public:
  StretchedTable(const TLUTSequence& lut, const ImageFrame& frame);

  bool HasData() const { return lut_.HasData(); }
  double At(std::int64_t value) const { return Stretch(lut_.At(value)); }
  double First() const { return Stretch(lut_.Entries().front()); }
  double Last() const { return Stretch(lut_.Entries().back()); }

 private:
  double Stretch(std::uint16_t entry) const;

  TLUTSequence lut_;
  double scale_ = 0;
  double offset_ = 0;
};

// From stored values to modality values (Hounsfield units, say): by the image's table, or by slope
// and intercept.
class ModalityMap {
 public:
  explicit ModalityMap(const ImageFrame& frame)
      : table_(frame.ModalityLUT, frame),
        slope_(frame.RescaleSlope),
        intercept_(frame.RescaleIntercept) {}

  double operator()(std::int32_t stored) const {
    return table_.HasData() ? table_.At(stored) : stored * slope_ + intercept_;
  }

  // Without a table, and not the same for all values.
  bool IsStraight() const { return !table_.HasData() && slope_ != 0; }
  // The way back, for a straight one.
  double Stored(double modality_value) const { return (modality_value - intercept_) / slope_; }

 private:
  StretchedTable table_;
  double slope_;
  double intercept_;
};

}  // namespace station
