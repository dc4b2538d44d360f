#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dicomlib/call.h"
#include "dicomlib/pstate/item_list.h"
#include "quennic/presentation_objects.h"

namespace quennic {

// A two-dimensional curve of an image.
struct DVPSCurve {
  std::uint16_t group = 0;
  std::int32_t type = QUENNIC_CURVE_POLY;  // a number of the public header
  std::vector<double> data;                // x and y of each point
  std::string description;
  std::string label;
  std::string axis_units_x;
  std::string axis_units_y;

  // Fails where the group holds no such curve.
  OFCondition read(DcmItem& image, std::uint16_t group);

  std::uint32_t getNumberOfPoints() const { return static_cast<std::uint32_t>(data.size() / 2); }
  OFCondition getPoint(std::uint32_t index, double& x, double& y) const;
};

// The curves of an image. What cannot be read is left out.
class DVPSCurve_PList : public ItemList<DVPSCurve> {
 public:
  void read(DcmItem& image);
};

template <>
struct Behind<::DVPSCurve> {
  using type = DVPSCurve;
};

}  // namespace quennic
