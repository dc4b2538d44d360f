#pragma once

#include <functional>

#include "platform/firebird.h"

namespace station {

// Clears away what transactions have left in the database and nobody needs any more. Others go on
// working meanwhile. It takes seconds for each gigabyte. When `is_cancelled`, which another thread
// asks, it ends early with a FirebirdError.
void SweepFirebird(const FirebirdLogin& login, const std::function<bool()>& is_cancelled);

}  // namespace station
