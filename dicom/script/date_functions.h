#pragma once

#include <span>

#include "platform/pascal/library.h"

namespace station {

// Dates and times for scripts. They count in days, as TDateTime does.
std::span<const pascal::Library::Line> DateFunctions();

}  // namespace station
