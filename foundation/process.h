#pragma once

#include <cstdint>
#include <filesystem>

namespace station {

// Bytes of memory that the process holds at the moment; 0 when the system doesn't tell.
std::uint64_t GetProcessMemoryUsage();

// Milliseconds since the system started.
std::uint64_t ZRGetTickCount64();

// Whether the user sits at another computer: what is drawn then travels over a network.
bool IsRemoteSession();

// The file that holds this code: the service library, or the program that it is linked into.
std::filesystem::path GetThisModuleFileName();

// The program that runs.
std::filesystem::path GetProcessModuleFileName();

}  // namespace station
