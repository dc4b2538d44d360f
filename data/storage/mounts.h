#pragma once

#include <filesystem>

namespace station {

// The mount point that a folder lies below while nothing is mounted there, though the system's
// table of disks says that there should be; empty when all is well. What is written there fills the
// system's own disk, and vanishes once the mount is back.
std::filesystem::path FindMissingMount(const std::filesystem::path& folder,
                                       const std::filesystem::path& table = "/etc/fstab",
                                       const std::filesystem::path& mounted = "/proc/self/mounts");

}  // namespace station
