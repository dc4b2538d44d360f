#pragma once

#include "contract/report_info_service.h"
#include "database/connection/db_statement.h"

namespace station {

// Fills in the dose of all CT scans of a study and its group, as the dose reports of their devices
// tell it. Leaves it alone where they tell nothing.
void ReadExamDose(DbClient& db, int study, TReportInfo& info);

}  // namespace station
