#include "dicom/identity.h"

#include <fmt/format.h>

#include "data/dicomtypes/dicom_errors.h"

namespace station {
namespace {

// There, reports lie as pages that were made for the disc, objects of their own under the record of
// the report.
bool IsReportOnDisc(const TZRDicomObject& object) {
  const auto& instance = object.SeriesObjectAttribute;
  return instance.VolumeID == "CD" && instance.SOPClassUID() == "1.2.840.10008.5.1.4.1.1.104.1";
}

}  // namespace

std::shared_ptr<TZRDicomObject> Identified(std::shared_ptr<TZRDicomObject> object,
                                           std::string_view sop_instance_uid) {
  const std::string found = object->SeriesObjectAttribute.SOPInstanceUID();
  if (found == sop_instance_uid || IsReportOnDisc(*object)) return object;
  throw EDicomDataset(
      fmt::format("The file of the object {} holds {} by now", sop_instance_uid, found));
}

}  // namespace station
