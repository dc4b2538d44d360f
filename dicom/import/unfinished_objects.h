#pragma once

#include <chrono>

namespace station {

// An import that was killed leaves rows whose files never come. Records the files that were stored
// after all, and removes the other rows with what the import had made around them. Leaves those
// that have waited for less than `age` since this was first called, as they may still be arriving,
// here or at another station on the same database.
void FinishObjects(std::chrono::steady_clock::duration age);

}  // namespace station
