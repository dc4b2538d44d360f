#pragma once

#include <memory>
#include <string_view>

#include "data/storage/volume.h"
#include "dicom/object.h"

namespace station {

struct ObjectFile {
  TZRFileStream file;
  std::shared_ptr<TZRDicomObject> object;
};

// Exactly the file that lies there. Throws EDicomDataset when there is none.
ObjectFile OpenFileOn(std::string_view volume_id, std::string_view file_name,
                      TransferUrgency urgency = TransferUrgency::Foreground);

// The file of an object. While it is lost, damaged or out of reach, a copy serves that another
// volume has: files keep their names wherever they lie. An empty UID lets every object pass.
ObjectFile OpenObjectFile(std::string_view volume_id, std::string_view file_name,
                          std::string_view sop_instance_uid,
                          TransferUrgency urgency = TransferUrgency::Foreground);

// Whether a disk still has a file of this name, but no longer the whole object. What lies elsewhere
// isn't fetched to find out.
bool IsDamaged(std::string_view volume_id, std::string_view file_name,
               std::string_view sop_instance_uid);

}  // namespace station
