#include "platform/open_files.h"

#include <dirent.h>

#include <cstdlib>
#include <memory>

namespace station {

std::vector<int> OpenFiles() {
  std::vector<int> files;
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir("/proc/self/fd"), closedir);
  while (const dirent* entry = folder ? readdir(folder.get()) : nullptr) {
    if (entry->d_name[0] != '.') files.push_back(std::atoi(entry->d_name));
  }
  return files;
}

}  // namespace station
