#pragma once

#include "contract/ris_study_info_service.h"
#include "contract/tessarondel.h"
#include "services/base/table.h"

namespace station {

// A study as the practice orders and edits it, and the patient's visit that it belongs to.
extern const Table<TPatientStudyInfo> kStudies;
extern const Table<TPatientVisitInfo> kVisits;

}  // namespace station
