/*
 * Creates an empty movie file under a unique name and deletes it on destruction, unless HandOver
 * has given it away.
 */
#include "ostravellin/work_file.h"

#include <stdlib.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "ostravellin.h"

namespace ostravellin {

WorkFile::WorkFile(const std::filesystem::path& folder) {
  constexpr std::string_view kEnding = ".mp4";
  std::string path = folder / "ZRMOVIEXXXXXX";  // such files go when they are old
  path += kEnding;
  // A path of exactly OSTRAVELLIN_PATH bytes is refused too, as HandOver adds a zero.
  if (path.size() >= OSTRAVELLIN_PATH)
    throw std::runtime_error("The path " + path + " is too long");
  // Replaces the six X in front of the ending and creates the file in one step.
  const int file = ::mkstemps(path.data(), kEnding.size());
  if (file < 0) throw std::system_error(errno, std::generic_category(), path);
  ::close(file);
  path_ = std::move(path);
}

WorkFile::~WorkFile() {
  if (!path_.empty()) ::unlink(path_.c_str());
}

void WorkFile::HandOver(char* buffer) {
  path_.copy(buffer, path_.size());
  buffer[path_.size()] = '\0';
  // An empty path tells the destructor to leave the file.
  path_.clear();
}

}  // namespace ostravellin
