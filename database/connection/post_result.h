#pragma once

#include <exception>
#include <string>

#include "contract/tessarondelrodltypes.h"

namespace station {

// Tells a caller why changes were refused: what kind of failure it was, and its message.
void SetDBPostResultInfo(const std::exception& failure, TDBPostResultInfo& info);

// The same for what a service itself refuses, by the number that callers know the reason by.
void Refuse(TDBPostResultInfo& info, int error_code, std::string message);

}  // namespace station
