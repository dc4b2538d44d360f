#pragma once

#include <memory>
#include <string_view>

#include "dicom/object.h"

namespace station {

// The object, if it is the one that its record in the database names. After an older database was
// restored, a file may have been written again for another object: then it throws EDicomDataset.
std::shared_ptr<TZRDicomObject> Identified(std::shared_ptr<TZRDicomObject> object,
                                           std::string_view sop_instance_uid);

}  // namespace station
