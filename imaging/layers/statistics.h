#pragma once

#include <cstdint>
#include <memory>
#include <variant>
#include <vector>

#include "foundation/geometry.h"
#include "foundation/numbers.h"
#include "imaging/image_frame.h"
#include "platform/canvas.h"

namespace station {

// An ellipse, or a polygon that closes itself.
using Region = std::variant<Oval, TFloat64PointArray>;

// What the pixels of a region hold, in modality values (Hounsfield units, say). All is 0 where
// there are none.
struct TROIStats : Statistics {
  std::vector<std::int64_t> Histo;  // how often each stored value occurs, from the lowest possible
  std::vector<double> Val;          // the modality value of each that occurs
};

// Of all pixels whose middle lies in the region, which is a place in the frame; of colors the first
// sample counts. Some images have no values below 0: what rescaling makes of them then counts as 0.
TROIStats CalcStatisticInfo(const ImageFrame& frame, const Region& region,
                            bool allow_negative_values);

// Counts them once for as long as region and frame stay the same.
class KeptStatistics {
 public:
  const TROIStats& Of(const std::shared_ptr<const ImageFrame>& frame, const Region& region,
                      bool allow_negative_values);

 private:
  std::weak_ptr<const ImageFrame> frame_;
  Region region_;
  bool allow_negative_values_ = false;
  TROIStats stats_;
};

}  // namespace station
