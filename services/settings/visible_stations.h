#pragma once

#include "data/access/sql.h"

namespace station {

// Which DICOM stations a user sees, as a condition on SERVICELIST S: all but those that receive for
// facilities or issuers of patient IDs that aren't the user's. Without a user, all.
Sql IsVisibleStation(int user_id);

}  // namespace station
