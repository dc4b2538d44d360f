#pragma once

#include <filesystem>
#include <string>

namespace ostravellin {

// A new file for a movie that is being made, closed to other users. It goes with this object.
class WorkFile {
 public:
  explicit WorkFile(const std::filesystem::path& folder);
  ~WorkFile();
  WorkFile(const WorkFile&) = delete;
  WorkFile& operator=(const WorkFile&) = delete;

  const std::string& Path() const { return path_; }
  // Leaves the file to a caller, whose buffer of OSTRAVELLIN_PATH bytes gets its path.
  void HandOver(char* buffer);

 private:
  std::string path_;
};

// A new folder below the system's for temporary files, closed to other users. It goes with this
// object, and all that is in it.
class WorkFolder {
 public:
  WorkFolder();
  ~WorkFolder();
  WorkFolder(const WorkFolder&) = delete;
  WorkFolder& operator=(const WorkFolder&) = delete;

  std::string operator/(const char* name) const { return path_ / name; }

 private:
  std::filesystem::path path_;
};

}  // namespace ostravellin
