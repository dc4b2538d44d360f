#include "data/storage/mounts.h"

#include <mntent.h>

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

namespace station {
namespace {

std::vector<std::filesystem::path> ReadMountPoints(const std::filesystem::path& table) {
  std::vector<std::filesystem::path> points;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(::setmntent(table.c_str(), "re"), ::endmntent);
  if (!file) return points;
  mntent entry;
  std::array<char, 4096> line;
  while (::getmntent_r(file.get(), &entry, line.data(), line.size())) {
    const std::filesystem::path point = entry.mnt_dir;
    points.push_back(point.has_filename() ? point : point.parent_path());
  }
  return points;
}

bool LiesBelow(const std::filesystem::path& folder, const std::filesystem::path& point) {
  return point.is_absolute() && std::ranges::mismatch(point, folder).in1 == point.end();
}

}  // namespace

std::filesystem::path FindMissingMount(const std::filesystem::path& folder,
                                       const std::filesystem::path& table,
                                       const std::filesystem::path& mounted) {
  std::error_code error;
  const std::filesystem::path real = std::filesystem::weakly_canonical(folder, error);
  std::vector<std::filesystem::path> points = ReadMountPoints(table);
  std::erase_if(points, [&](const auto& point) { return !LiesBelow(real, point); });
  if (points.empty()) return {};
  const std::vector<std::filesystem::path> present = ReadMountPoints(mounted);
  const auto missing = std::ranges::find_if(
      points, [&](const auto& point) { return std::ranges::count(present, point) == 0; });
  return missing == points.end() ? std::filesystem::path() : *missing;
}

}  // namespace station
