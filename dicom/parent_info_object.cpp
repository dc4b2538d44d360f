#include "dicom/parent_info_object.h"

#include "dicom/factory.h"

namespace station {

static const DicomClass<TZRDicomParentInfo> parent_info{TZRDicomParentInfo::kSOPClassUID};

}  // namespace station
