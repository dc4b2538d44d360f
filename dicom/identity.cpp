#include "dicom/identity.h"

#include <fmt/format.h>

#include "data/dicomtypes/dicom_errors.h"

namespace station {

std::shared_ptr<TZRDicomObject> Identified(std::shared_ptr<TZRDicomObject> object,
                                           std::string_view sop_instance_uid) {
  const std::string found = object->SeriesObjectAttribute.SOPInstanceUID();
  if (found == sop_instance_uid) return object;
  throw EDicomDataset(
      fmt::format("The file of the object {} holds {} by now", sop_instance_uid, found));
}

}  // namespace station
