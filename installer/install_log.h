#pragma once

#include <filesystem>
#include <string_view>

namespace station {

// The log of the installation, which tells why one failed on a machine far away.
// Lines before StartInstallLog are dropped.
void StartInstallLog(const std::filesystem::path& file);

// Writes a line behind the local time. Any thread may call it.
void LogInstall(std::string_view line);

}  // namespace station
