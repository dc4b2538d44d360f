#pragma once

#include <exception>

#include "contract/tessarondelrodltypes.h"

namespace station {

// Tells a caller why his changes were refused: what kind of failure it was, and its message.
void SetDBPostResultInfo(const std::exception& failure, TDBPostResultInfo& info);

}  // namespace station
