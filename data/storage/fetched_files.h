#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <list>
#include <optional>
#include <set>
#include <string>

#include <condition_variable>

#include "platform/lock.h"

namespace station {

// Copies of remote files that were fetched lately. A user who looks at an image needs its file
// again for every frame and every window, and frames that were decoded are known by their file.
class FetchedFiles {
 public:
  explicit FetchedFiles(std::uintmax_t capacity_in_bytes) : capacity_(capacity_in_bytes) {}
  ~FetchedFiles();

  // Puts a file at `path`, which the caller deletes: a second name for the copy or a new one.
  // `fetch` is told the version of the copy that lies there already, or none. It returns that same
  // version if it's still good, that of the file that it has put in its place, or nothing when
  // there is no file; then Get returns false.
  using Fetch = std::function<std::optional<std::string>(const std::string& known_version)>;
  bool Get(const std::string& name, const std::filesystem::path& path, const Fetch& fetch);

  // The file has been deleted.
  void Forget(const std::string& name);

 private:
  struct Copy {
    std::string name;
    std::string version;
    std::filesystem::path path;
    std::uintmax_t size = 0;
  };
  std::string LinkCopy(const std::string& name, const std::filesystem::path& path) REQUIRES(mutex_);
  void Keep(const std::string& name, const std::string& version, const std::filesystem::path& path)
      REQUIRES(mutex_);
  void DropNamed(const std::string& name) REQUIRES(mutex_);
  void Drop(std::list<Copy>::iterator copy) REQUIRES(mutex_);

  const std::uintmax_t capacity_;
  Mutex mutex_;
  std::condition_variable_any fetched_;
  std::set<std::string> on_their_way_ GUARDED_BY(mutex_);
  std::list<Copy> copies_ GUARDED_BY(mutex_);  // the one used last first
  std::uintmax_t size_ GUARDED_BY(mutex_) = 0;
};

}  // namespace station
