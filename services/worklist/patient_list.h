#pragma once

#include "contract/worklist.h"
#include "database/connection/db_statement.h"

namespace station {

// The patients whose latest study, person and clinical record fit, each once and with the first
// fitting entry of the record that the list is about.
TPatientListSearchResultInfo ListPatients(DbClient& db,
                                          const TPatientListSearchRequestInfo& request,
                                          const TDetailedUser& user);

}  // namespace station
