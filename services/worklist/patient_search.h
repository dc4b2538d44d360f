#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns patients by numbers, names and birth date, without those that the user may not see. A
// page begins after the last patient of the previous page, and is empty if that patient is gone.
TPatientSearchResponse FindPatients(DbClient& db, const TPatientSearchRequest& request,
                                    const TDetailedUser& user);

}  // namespace station
