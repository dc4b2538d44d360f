#pragma once

#include <filesystem>

namespace station {

// The user's own temporary folder: below the system's shared one, closed to other users.
std::filesystem::path GetTempDirectory();

}  // namespace station
