#pragma once

#include <string>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The studies of this station that are relevant to one that is to be read, the latest first: its
// patient's, then those of the patients who are linked to him. A model below 1 is the one that the
// user has chosen for such studies.
//
// Only what the user may see. Without a user, as for the station itself, that is everything.
StringArray GetLocalRelevantPriors(DbClient& db, const std::string& study_uid, int model_id,
                                   int user_id);

}  // namespace station
