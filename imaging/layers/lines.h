#pragma once

#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "foundation/geometry.h"

namespace quennic {
class TPresentationState;
}

namespace station {

// Distances and Cobb angles that people measured on a frame, in pixels of the image. Front ends
// draw them themselves.
struct MeasuredLines {
  std::vector<TFloat64Line> Distances;
  std::vector<std::pair<TFloat64Line, TFloat64Line>> CobbAngles;
};
MeasuredLines ReadMeasuredLines(quennic::TPresentationState& state,
                                std::string_view sop_instance_uid, int number);

}  // namespace station
