#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/registry_hive.h"

namespace station {

// The registry of this installation: the machine's hive, which the administrator keeps, and the
// hive of the user. Keys are whole paths, such as "HKEY_LOCAL_MACHINE\SOFTWARE\Tolvane\PACS".
class RegistryStore {
 public:
  // /etc/tolvane-station/machine.reg and ~/.config/tolvane-station/user.reg, or both in the
  // folder that the environment variable STATION_REGISTRY names.
  RegistryStore();
  explicit RegistryStore(const std::filesystem::path& folder);

  // The hive that a key lies in. Throws std::invalid_argument for any other root.
  RegistryHive& HiveOf(std::string_view key);

  // Merges a file that a registry editor exported. Throws, and changes nothing, when the file
  // can't be read, holds no keys, or keys of other roots.
  void Import(const std::filesystem::path& file);

  // Changes when a value may have changed: at once for changes of this process, within a second
  // for those of others.
  std::uint64_t Version();

 private:
  RegistryHive machine_;
  RegistryHive user_;
  std::atomic<std::time_t> looked_at_{0};
};

}  // namespace station
