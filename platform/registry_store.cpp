#include "platform/registry_store.h"

#include <pwd.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <system_error>

namespace station {

namespace {

constexpr std::string_view kMachineRoot = "HKEY_LOCAL_MACHINE";
constexpr std::string_view kUserRoot = "HKEY_CURRENT_USER";
constexpr const char* kStationFolder = "tolvane-station";

// A front end may change its own folder later.
std::filesystem::path MovedFolder() {
  const char* folder = std::getenv("STATION_REGISTRY");
  return folder && *folder ? std::filesystem::absolute(folder) : std::filesystem::path();
}

std::filesystem::path MachineFolder() {
  const std::filesystem::path moved = MovedFolder();
  return moved.empty() ? std::filesystem::path("/etc") / kStationFolder : moved;
}

std::filesystem::path UserFolder() {
  const std::filesystem::path moved = MovedFolder();
  if (!moved.empty()) return moved;
  const char* home = std::getenv("HOME");
  const passwd* user = home ? nullptr : getpwuid(getuid());
  if (user) home = user->pw_dir;
  return std::filesystem::path(home ? home : "/") / ".config" / kStationFolder;
}

}  // namespace

RegistryStore::RegistryStore()
    : machine_(MachineFolder() / "machine.reg", 0644), user_(UserFolder() / "user.reg", 0600) {}

RegistryStore::RegistryStore(const std::filesystem::path& folder)
    : machine_(folder / "machine.reg", 0644), user_(folder / "user.reg", 0600) {}

RegistryHive& RegistryStore::HiveOf(std::string_view key) {
  const std::string_view root = key.substr(0, key.find('\\'));
  if (root == kMachineRoot) return machine_;
  if (root == kUserRoot) return user_;
  throw std::invalid_argument("The station's registry has no key " + std::string(key));
}

void RegistryStore::Import(const std::filesystem::path& file) {
  std::ifstream in(file, std::ios::binary);
  const std::string content(std::istreambuf_iterator<char>(in), {});
  if (!in) throw std::system_error(errno, std::generic_category(), "Cannot read " + file.string());
  const RegistryText text(content);
  const std::vector<std::string> keys = text.Keys();
  if (keys.empty()) throw std::invalid_argument("No registry keys in " + file.string());
  for (const std::string& key : keys) HiveOf(key);
  machine_.Merge(text, kMachineRoot);
  user_.Merge(text, kUserRoot);
}

std::uint64_t RegistryStore::Version() {
  const std::time_t now = std::time(nullptr);  // The cheapest clock there is.
  if (looked_at_.load(std::memory_order_relaxed) != now) {
    looked_at_.store(now, std::memory_order_relaxed);
    machine_.Look();
    user_.Look();
  }
  return machine_.Version() + user_.Version();
}

}  // namespace station
