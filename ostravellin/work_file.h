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

}  // namespace ostravellin
