#pragma once

#include <string>

#include "contract/imagesource.h"
#include "contract/tessarondelrodltypes.h"
#include "database/connection/db_statement.h"

namespace station {

// What there is of a study, for a front end that is about to load it: its series as far as the role
// may see them, and their objects with the place of each file. Reports and documents of grouped
// studies lie in the primary one, whose key is given then, or else 0. Sound may lie in any.
TStudyDescriptor DescribeStudy(DbClient& db, const TRole& role, const std::string& study_uid,
                               int primary_study_id);

// One object, as a record of the class that suits it. Absent for one that isn't here.
Ref<TEnhancedSeriesObjectDescriptor> DescribeObject(DbClient& db, const std::string& sop_uid);

}  // namespace station
