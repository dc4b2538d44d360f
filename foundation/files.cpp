#include "foundation/files.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string>
#include <system_error>

namespace station {
namespace {

// Who else could write into the folder could have put a link there to any file of this user.
bool IsOwnFolder(const std::string& folder) {
  struct stat status;
  return ::lstat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
         status.st_uid == ::geteuid() && (status.st_mode & 0077) == 0;
}

// Where the folder can't be made, what is to be created in it fails and names it.
std::filesystem::path MakeTempDirectory() {
  std::error_code error;
  std::filesystem::path shared = std::filesystem::temp_directory_path(error);
  if (error) shared = "/tmp";
  std::string folder = shared / ("station-" + std::to_string(::geteuid()));
  if (::mkdir(folder.c_str(), 0700) == 0 || IsOwnFolder(folder)) return folder;
  folder += "-XXXXXX";  // another user took the name
  ::mkdtemp(folder.data());
  return folder;
}

}  // namespace

std::filesystem::path GetTempDirectory() {
  static const std::filesystem::path folder = MakeTempDirectory();
  return folder;
}

}  // namespace station
