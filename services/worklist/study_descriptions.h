#pragma once

#include "data/access/sql.h"

namespace station {

// Speeds up a condition on S.STUDYDESCRIPTION, which missing descriptions must not meet. If few
// descriptions meet it, returns a condition that lists them: the database finds these by an index,
// while it would have to read all studies for a word within them.
Sql DescribedStudies(DbClient& db, const Sql& condition);

}  // namespace station
