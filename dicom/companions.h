#pragma once

#include <string>

#include "dicom/dicom_info.h"

namespace station {

// Beside some texts, objects tell the same in another way, or more of it: a person's telephone and
// codes, the address of a hospital, an age. That would be wrong once the text is another one.

// Removes what stands beside a text, unless the other one means the same.
void RemoveCompanions(TDicomInfo& place, DcmTagKey text, const std::string& other);

// The same for all texts that `others` has, also without a value.
void RemoveCompanions(TDicomInfo& place, const TDicomInfo& others);

}  // namespace station
