#include "data/storage/free_name.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "data/storage/dicom_file_system.h"
#include "foundation/guid.h"

namespace station {

// A GUID replaces an earlier one, or names would grow as exams go from patient to patient.
std::string NewFileName(std::string name) {
  const std::string guid = "_" + CreateGUIDStr();
  const std::string extension = name.substr(std::min(name.rfind('.'), name.size()));
  name.resize(name.size() - extension.size());
  const std::size_t digits = name.find_last_not_of("0123456789ABCDEF") + 1;
  if (digits > 0 && name.size() - digits == guid.size() - 1 && name[digits - 1] == '_') {
    name.resize(digits - 1);
  }
  return name + guid + extension;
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
