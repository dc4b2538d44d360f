#include "dicom/pstate/filter_info.h"

#include <algorithm>
#include <numeric>

#include "dicom/pstate/presentation_state.h"
#include "dicomlib/pstate/presentation_state.h"
#include "foundation/text.h"

namespace station {
namespace {

// Blanks around a name aren't stored.
bool HasName(const quennic::PSFilterObject& filter, const std::string& name) {
  std::int32_t type = 0, sum = 0;
  std::int16_t size = 0;
  const char* stored = nullptr;
  const std::int32_t* kernel = nullptr;
  return filter.getFilter(type, stored, sum, size, kernel).good() && stored &&
         Trim(name) == Trim(stored);
}

// Other programs may write several with one name.
void RemoveLast(quennic::TPresentationState& state, const std::string& name) {
  for (std::size_t i = state.filters.size(); i-- > 0;) {
    if (!HasName(*state.filters.at(i), name)) continue;
    state.filters.take(i);
    return;
  }
}

}  // namespace

std::vector<TZRFilterInfo> ReadFilters(const quennic::TPresentationState& state) {
  std::vector<TZRFilterInfo> filters;
  for (const quennic::PSFilterObject& filter : state.filters) {
    std::int32_t type = 0, sum = 0;
    std::int16_t size = 0;
    const char* name = nullptr;
    const std::int32_t* kernel = nullptr;
    if (filter.getFilter(type, name, sum, size, kernel).bad()) continue;
    TZRFilterInfo& read = filters.emplace_back();
    read = {static_cast<PSFilterType>(type), size, {}, name ? name : ""};
    if (kernel) read.Kernel.assign(kernel, kernel + size * size);
  }
  return filters;
}

std::string FilterText(const std::vector<TZRFilterInfo>& filters) {
  std::string text = filters.empty() ? "" : "Filter";
  for (const TZRFilterInfo& filter : filters) text += ' ' + filter.Name;
  return text;
}

std::vector<TZRFilterInfo> TZRPSAttribute::Filters() const {
  return ReadFilters(*State());
}

void TZRPSAttribute::AddFilter(const TZRFilterInfo& filter) {
  Edit(PSChange::Display, "Cannot set filter attributes on presentation state",
       [&](quennic::TPresentationState& state) {
         const bool is_kernel = filter.FilterType == FilterKernelType;
         if (is_kernel && std::ssize(filter.Kernel) != filter.Size * filter.Size) return false;
         const std::int32_t sum = std::accumulate(filter.Kernel.begin(), filter.Kernel.end(), 0);
         auto added = std::make_unique<quennic::PSFilterObject>();
         if (added
                 ->setFilter(static_cast<std::int16_t>(filter.FilterType), filter.Name.c_str(),
                             sum == 0 ? 1 : sum, static_cast<std::int16_t>(filter.Size),
                             is_kernel ? filter.Kernel.data() : nullptr)
                 .bad()) {
           return false;
         }
         RemoveLast(state, filter.Name);
         state.filters.append(std::move(added));
         return true;
       });
}

void TZRPSAttribute::DeleteFilter(const std::string& name) {
  if (std::ranges::none_of(State()->filters, [&](const auto& f) { return HasName(f, name); })) {
    return;
  }
  Edit(PSChange::Display, "Cannot set filter attributes on presentation state", [&](auto& state) {
    RemoveLast(state, name);
    return true;
  });
}

}  // namespace station
