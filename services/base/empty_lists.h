#pragma once

#include <concepts>

#include "platform/rpc/record.h"

namespace station {

// For records whose readers tell an empty list from none.
template <std::derived_from<RecordList>... Lists>
void LeaveOutEmpty(Lists&... lists) {
  const auto leave_out_empty = [](auto& list) {
    if (list.empty()) list = {};
  };
  (leave_out_empty(lists), ...);
}

}  // namespace station
