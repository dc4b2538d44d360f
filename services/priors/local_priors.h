#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns this station's studies that are relevant to the one to be read: first the patient's own,
// then those of linked patients, each with the latest first. A model below 1 stands for the one
// that the user has chosen for such studies.
//
// Leaves out what the user may not see. Without a user, as for the station itself, nothing is.
StringArray GetLocalRelevantPriors(DbClient& db, const std::string& study_uid, int model_id,
                                   int user_id);

}  // namespace station
