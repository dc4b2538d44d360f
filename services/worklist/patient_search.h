#pragma once

#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// The patients that fit the numbers, names and birth date, as far as the user may see them. A page
// begins after the last patient of the page before, and is empty when that one is gone.
TPatientSearchResponse FindPatients(DbClient& db, const TPatientSearchRequest& request,
                                    const TDetailedUser& user);

}  // namespace station
