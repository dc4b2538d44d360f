#pragma once

#include "dicom/import/rows/import_module.h"

namespace station {

// Tells the other studies that are read together with an imported one what it has brought: a new
// status, another reading physician or transcriptionist. They keep what they had where that fails,
// and the log says why.
void SyncStudyGroup(const TZRStudyGroupSyncAttributeModel& changes);

}  // namespace station
