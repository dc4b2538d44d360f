#pragma once

#include <concepts>

#include "platform/rpc/record.h"

namespace station {

// For records whose readers tell an empty list from none.
template <std::derived_from<RecordList>... Lists>
void LeaveOutEmpty(Lists&... lists) {
  ((lists.empty() ? void(lists = {}) : void()), ...);
}

}  // namespace station
