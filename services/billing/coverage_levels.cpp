#include "services/billing/coverage_levels.h"

namespace station {

ShownForms coverage_levels{TInsuredCoverageSummaryInfo::Type, "InternalCoverageID"};

}  // namespace station
