#pragma once

#include <vector>

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns patients by numbers, names and birth date, without those that one of the users may not
// see. A page begins after the last patient of the previous page, and is empty if that patient is
// gone.
TPatientSearchResponse FindPatients(DbClient& db, const TPatientSearchRequest& request,
                                    const std::vector<Ref<TDetailedUser>>& users);

}  // namespace station
