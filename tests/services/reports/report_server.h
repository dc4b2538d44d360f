#pragma once

#include <vector>

#include "contract/reportdistribution.h"

namespace station {

// The practice's server for reports, as tests play it, was given these.
extern std::vector<TReportImportInfo> filed_reports;

}  // namespace station
