#pragma once

#include <string>

namespace station {

// The name for a new file, or one like it where that is taken: a database that was restored from a
// backup makes names a second time, and the files that have them may be the only copies.
std::string FreeFileName(std::string name);

}  // namespace station
