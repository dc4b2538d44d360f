#pragma once

#include <sys/stat.h>

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/lock.h"
#include "platform/registry_text.h"

namespace station {

// One text file of the registry, which any number of threads and processes read and write, and
// the administrator edits. Every write replaces the file as a whole, so a reader or a crash finds
// the old content or the new one.
class RegistryHive {
 public:
  // `mode`: permissions of the file when it has to be created.
  RegistryHive(std::filesystem::path file, mode_t mode);

  // These throw std::system_error with the file's name when it can't be read. A missing file
  // holds nothing.
  std::optional<RegistryValue> Find(std::string_view key, std::string_view name);
  bool KeyExists(std::string_view key);
  std::vector<std::string> KeyNames(std::string_view key);
  std::vector<std::string> ValueNames(std::string_view key);

  // Holds at once. Throws std::system_error when the file can't be written; the value then waits
  // for the next write.
  void Set(std::string_view key, std::string_view name, const RegistryValue& value);

  // Puts a default in place of what Find gave, without the cost of a write: it waits for the next
  // one. When somebody else has stored another value by then, that one stays.
  void SetDefault(std::string_view key, std::string_view name, const RegistryValue& value);

  // Writes what waits.
  void Flush();

  void DeleteValue(std::string_view key, std::string_view name);
  void DeleteKey(std::string_view key);
  void Merge(const RegistryText& text, std::string_view root);

  // Looks whether somebody else has changed the file.
  void Look();

  // Grows with every change of a value, but not with defaults. As new as the last Look.
  std::uint64_t Version() const { return version_.load(std::memory_order_acquire); }

 private:
  struct Waiting {
    std::string key;
    std::string name;
    RegistryValue value;
    bool is_default = false;
    std::optional<RegistryValue> replaced;  // What a default takes the place of.

    bool operator==(const Waiting&) const = default;
    bool AppliesTo(const RegistryText& text) const;
  };
  // Tells one state of the file from another.
  struct Stamp {
    ino_t inode = 0;
    off_t size = -1;  // No file.
    std::int64_t changed = 0;

    static Stamp Of(const struct stat& status);
    bool operator==(const Stamp&) const = default;
  };
  struct Content {
    std::string text;
    Stamp stamp;
  };

  Stamp CurrentStamp() const;
  Content ReadFile() const;
  Stamp ReplaceFile(const std::string& text) const;
  void Load() REQUIRES(mutex_);
  RegistryText WithWaiting();
  void Change(const std::function<void(RegistryText&)>& edit);
  [[noreturn]] void Fail(const char* what) const;

  const std::filesystem::path file_;
  const mode_t mode_;
  std::atomic<std::uint64_t> version_{1};

  Mutex writing_;  // One write at a time in this process; before mutex_.
  Mutex mutex_;
  RegistryText text_ GUARDED_BY(mutex_);
  Stamp stamp_ GUARDED_BY(mutex_);
  bool stale_ GUARDED_BY(mutex_) = true;
  std::map<std::string, Waiting> waiting_ GUARDED_BY(mutex_);
};

}  // namespace station
