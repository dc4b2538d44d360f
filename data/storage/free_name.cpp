#include "data/storage/free_name.h"

#include <algorithm>

#include "data/storage/dicom_file_system.h"
#include "foundation/guid.h"

namespace station {

std::string FreeFileName(std::string name) {
  if (GlobalDICOMFileSystem().IsNameTaken(name)) {
    name.insert(std::min(name.rfind('.'), name.size()), "_" + CreateGUIDStr());
  }
  return name;
}

}  // namespace station
