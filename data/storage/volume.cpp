#include "data/storage/volume.h"

namespace station {

bool IsSameFile(const TZRVolume& volume1, std::string_view file_name1, const TZRVolume& volume2,
                std::string_view file_name2) {
  const std::filesystem::path path1 = volume1.LocalPath(file_name1);
  const std::filesystem::path path2 = volume2.LocalPath(file_name2);
  if (path1.empty() && path2.empty()) {
    return volume1.BasePath() == volume2.BasePath() && file_name1 == file_name2;
  }
  std::error_code missing;
  return path1 == path2 || std::filesystem::equivalent(path1, path2, missing);
}

}  // namespace station
