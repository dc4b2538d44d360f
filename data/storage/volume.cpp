#include "data/storage/volume.h"

#include <boost/algorithm/string/predicate.hpp>

namespace station {
namespace {

// Copies within a volume share their bytes, but each has its own name and goes by itself.
bool IsSamePlace(const std::filesystem::path& path1, const std::filesystem::path& path2) {
  std::error_code missing;
  if (!std::filesystem::equivalent(path1, path2, missing)) return false;
  const std::filesystem::path real1 = std::filesystem::canonical(path1, missing);
  const std::filesystem::path real2 = std::filesystem::canonical(path2, missing);
  return std::filesystem::is_directory(real1, missing) ||
         (boost::iequals(real1.filename().native(), real2.filename().native()) &&
          std::filesystem::equivalent(real1.parent_path(), real2.parent_path(), missing));
}

}  // namespace

bool IsSameFile(const TZRVolume& volume1, std::string_view file_name1, const TZRVolume& volume2,
                std::string_view file_name2) {
  const std::filesystem::path path1 = volume1.LocalPath(file_name1);
  const std::filesystem::path path2 = volume2.LocalPath(file_name2);
  if (path1.empty() && path2.empty()) {
    return IsSameContainer(volume1.BasePath(), volume2.BasePath()) && file_name1 == file_name2;
  }
  return path1 == path2 || IsSamePlace(path1, path2);
}

bool IsSameContainer(std::string_view url1, std::string_view url2) {
  for (std::string_view* url : {&url1, &url2}) {
    while (url->ends_with('/')) url->remove_suffix(1);
  }
  return boost::iequals(url1, url2);
}

}  // namespace station
