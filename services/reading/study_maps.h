#pragma once

#include <string>

#include "contract/patient_studies_and_linked_patient_studies_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Objects of a study that tell how its images are shown, with the places of their files.

// The presentation states of its images; of each series the newest ones, no more than `max_states`.
TPSMappingInfoArray ReadPresentationStates(DbClient& db, const std::string& study_uid,
                                           int max_states);

// The images that users have marked as important.
TKeyObjectMappingInfoList ReadKeyImages(DbClient& db, const std::string& study_uid);

}  // namespace station
