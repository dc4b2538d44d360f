#pragma once

#include <vector>

#include "contract/worklist.h"
#include "database/connection/db_statement.h"

namespace station {

// Returns the patients whom all the users see and whose personal data, latest study and clinical
// record match. Each comes once, with the first matching entry of the record that the list is
// about.
TPatientListSearchResultInfo ListPatients(DbClient& db,
                                          const TPatientListSearchRequestInfo& request,
                                          const std::vector<Ref<TDetailedUser>>& users);

}  // namespace station
