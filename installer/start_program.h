#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace station {

// Starts a program in a folder and doesn't wait for it; it goes on when the terminal closes. Throws
// std::runtime_error with the system's reason when it can't be started.
void ShellExecuteApp(const std::filesystem::path& program, std::vector<std::string> arguments,
                     const std::filesystem::path& folder);

}  // namespace station
