#pragma once

#include <functional>

namespace station {

// Runs the work, and writes each registry file only once for all values that it sets. They are
// stored when this returns. Throws what the work throws, whose values until then are stored, too.
void SaveTogether(const std::function<void()>& work);

}  // namespace station
