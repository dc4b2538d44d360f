#include "data/storage/free_name.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "data/storage/dicom_file_system.h"
#include "foundation/guid.h"

namespace station {

std::string NewFileName(std::string name) {
  return name.insert(std::min(name.rfind('.'), name.size()), "_" + CreateGUIDStr());
}

std::string FreeFileName(std::string name) {
  return GlobalDICOMFileSystem().IsNameTaken(name) ? NewFileName(std::move(name)) : name;
}

std::string PlainFileName(std::string name) {
  if (name.empty()) return name;
  std::ranges::replace(name, '\\', '/');
  name = '/' + std::filesystem::path(name).relative_path().lexically_normal().string();
  std::ranges::replace(name, '/', '\\');
  return name;
}

}  // namespace station
