#pragma once

#include "contract/imagesource.h"
#include "database/connection/db_statement.h"
#include "platform/rpc/client.h"

namespace station {

// A report as an object that holds it as a PDF file, which is what the viewer of a disc can show.
// Absent for what is no report, or can't be read or rendered.
Binary ReportForDisc(DbClient& db, const ServiceConnection& services, int user_id,
                     TEnhancedSeriesObjectDescriptor& report);

}  // namespace station
