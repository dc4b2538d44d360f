#pragma once

#include <functional>

namespace station {

// Calls work(0) to work(count - 1) and returns when all are done: on this thread, and on as many
// others as are idle. An exception of one call is thrown on; calls that have not begun by then are
// left out.
void ParallelFor(int count, const std::function<void(int)>& work);

// Calls work(first, last) for ranges that make up the rows [0, count) of an image, each large
// enough to be worth a thread.
void ParallelRows(int count, int samples_per_row, const std::function<void(int, int)>& work);

// The threads that may work at once, this one included.
int ParallelThreads();

}  // namespace station
