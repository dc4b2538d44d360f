#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quennic {
class TPresentationState;
}

namespace station {

enum PSFilterType {
  FilterKernelType,
  FilterMedian,
  FilterMinimum,
  FilterMaximum,
  FilterAdaptiveMedian
};

// A filter that images pass before they are displayed.
struct TZRFilterInfo {
  PSFilterType FilterType = FilterKernelType;
  int Size = 3;
  std::vector<std::int32_t> Kernel = {};  // Size * Size coefficients, row by row
  std::string Name = {};

  bool operator==(const TZRFilterInfo&) const = default;
};

// Those of a presentation state, as far as they can be read, in the order in which they run.
std::vector<TZRFilterInfo> ReadFilters(const quennic::TPresentationState& state);

// Their names, which tell users that they don't see the original image. Empty without filters.
std::string FilterText(const std::vector<TZRFilterInfo>& filters);

}  // namespace station
