#include "data/storage/free_name.h"

#include <algorithm>
#include <filesystem>

#include "data/storage/dicom_file_system.h"
#include "foundation/guid.h"

namespace station {

std::string FreeFileName(std::string name) {
  if (GlobalDICOMFileSystem().IsNameTaken(name)) {
    name.insert(std::min(name.rfind('.'), name.size()), "_" + CreateGUIDStr());
  }
  return name;
}

std::string PlainFileName(std::string name) {
  if (name.empty()) return name;
  std::ranges::replace(name, '\\', '/');
  name = '/' + std::filesystem::path(name).relative_path().lexically_normal().string();
  std::ranges::replace(name, '/', '\\');
  return name;
}

}  // namespace station
